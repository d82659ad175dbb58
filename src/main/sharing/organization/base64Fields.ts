/**
 * JSON whose "base64" fields hold megabytes. They never pass through the JSON writer or reader, which would hold
 * up the window and the agents, but are put in and taken out slice by slice.
 */
import { randomUUID } from 'node:crypto';
import { inSlices } from '../inSlices.ts';

/** Inside a text its quotes would be escaped, so this is always a field. */
const FIELD = '"base64":"';
const SLICE_BYTES = 3 * 2 ** 16;
const SLICE_CHARS = 4 * 2 ** 16;

export const isBase64 = (text: string): boolean => !/[^A-Za-z\d+/=]/.test(text);

export const filledSize = (json: string, lengths: number[]): number =>
  lengths.reduce((sum, length) => sum + 4 * Math.ceil(length / 3), Buffer.byteLength(json));

/** Fills the empty fields in their order. */
export async function fillFields(json: string, binaries: Buffer[]): Promise<Buffer> {
  function* pieces() {
    for (const [index, part] of json.split(FIELD).entries()) {
      const bytes = binaries[index - 1];
      if (bytes) yield FIELD;
      for (let at = 0; bytes && at < bytes.length; at += SLICE_BYTES)
        yield bytes.toString('base64', at, at + SLICE_BYTES);
      yield part;
    }
  }
  const lengths = binaries.map(({ length }) => length);
  const filled = Buffer.alloc(filledSize(json, lengths));
  let written = 0;
  await inSlices(pieces(), (piece) => (written += filled.write(piece, written)));
  return filled;
}

/** The JSON with a mark that no sender can guess in each field, and the bytes by their marks. Odd fields stay. */
export async function liftFields(bytes: Buffer): Promise<{ json: string; binaries: Map<string, Buffer> }> {
  const binaries = new Map<string, Buffer>();
  let json = '';
  let copied = 0;
  function* steps() {
    for (let found = bytes.indexOf(FIELD); found !== -1; found = bytes.indexOf(FIELD, found + 1)) {
      const start = found + FIELD.length;
      const end = bytes.indexOf('"', start);
      if (end === -1) return;
      const decoded = Buffer.alloc(Math.ceil(((end - start) * 3) / 4));
      let [at, written] = [start, 0];
      for (; at < end; at += SLICE_CHARS) {
        const slice = bytes.toString('latin1', at, Math.min(at + SLICE_CHARS, end));
        if (!isBase64(slice)) break;
        written += decoded.write(slice, written, 'base64');
        yield;
      }
      if (at < end || start === end) continue;
      const mark = randomUUID().replaceAll('-', '');
      binaries.set(mark, decoded.subarray(0, written));
      json += bytes.toString('utf8', copied, start) + mark;
      copied = end;
    }
  }
  await inSlices(steps(), () => {});
  return { json: json + bytes.toString('utf8', copied), binaries };
}
