/**
 * Replaces the Mac's program of this name. `npm start` adds it to the program's PATH if the system has
 * none. It receives its script after `-e`, like the real one.
 */
import { errorText } from '../../src/shared/errors.ts';
import { answerScript } from './answerScript.ts';

try {
  console.log(answerScript(process.argv[3] ?? ''));
} catch (error) {
  console.error(errorText(error));
  process.exitCode = 1;
}
