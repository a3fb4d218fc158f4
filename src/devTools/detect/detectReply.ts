import { asRecord, parseJson } from '../../shared/input.ts';

/**
 * Returns whether the detector's reply is a verdict. The live path treats any other reply as "nothing
 * detected", but a measurement must not.
 */
export function isDetectVerdict(reply: string): boolean {
  return typeof asRecord(parseJson(reply))['detected'] === 'boolean';
}
