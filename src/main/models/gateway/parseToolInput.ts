import { isRecord } from '../isRecord.ts';

/** The arguments of a call; none when the answer was cut off inside them. */
export function parseToolInput(text: string): Record<string, unknown> {
  try {
    const input: unknown = JSON.parse(text);
    return isRecord(input) ? input : {};
  } catch {
    return {};
  }
}
