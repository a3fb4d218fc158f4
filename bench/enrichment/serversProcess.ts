/**
 * A model and a back end that hangs, in a separate process, so that their work doesn't count as the
 * program's.
 */
import { geminiAnswer } from '../../standins/models/gemini.ts';
import { HANG, startScriptedServer } from '../../standins/models/scriptedServer.ts';

const model = await startScriptedServer({
  record: false,
  usually: () => {
    process.send?.({ repliedAt: Date.now() });
    return geminiAnswer({ text: '{"summary":"s","entries":[]}' });
  },
});
const backEnd = await startScriptedServer({ record: false, usually: () => HANG });
process.send?.({ model: model.url, backEnd: backEnd.url });
