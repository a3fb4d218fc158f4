/**
 * Takes the place of the Mac's program of this name: `npm start` puts it on the program's PATH where there
 * is none. It gets its script as the real one does, after `-e`.
 */
import { errorText } from '../../src/shared/errors.ts';
import { answerScript } from './answerScript.ts';

try {
  console.log(answerScript(process.argv[3] ?? ''));
} catch (error) {
  console.error(errorText(error));
  process.exitCode = 1;
}
