import { asRecord, parseJson } from '../../shared/input.ts';

/** Whether the detector's reply is a verdict. Live, any other one passes for "nothing", which a measurement can't. */
export function isDetectVerdict(reply: string): boolean {
  return typeof asRecord(parseJson(reply))['detected'] === 'boolean';
}
