import { isRecord } from '#shared/isRecord.ts';

/** Shorter texts turn up by chance. */
export const MIN_MASKED_LENGTH = 6;
/** An address inside JSON inside JSON. */
const MAX_LAYERS = 3;
const MAX_ERROR_DEPTH = 6;

/** What JSON, addresses, HTML and Markdown write for a character, and the line breaks of wrapped base64. */
const ESCAPE =
  /%[0-7][\da-f]|%[c-f][\da-f](?:%[89ab][\da-f]){1,3}|\\u[\da-f]{4}|\\x[\da-f]{2}|\\["'\\/nrt*_`[\]]|&#x[\da-f]{1,4};|&#\d{1,5};|&(?:amp|lt|gt|quot|apos);|\r?\n(?<=[a-z\d+/]{60}\r?\n)/gi;

const NAMED_ESCAPES: Readonly<Record<string, string>> = {
  '\\n': '\n',
  '\\r': '\r',
  '\\t': '\t',
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&apos;': "'",
  '\n': '',
  '\r\n': '',
};

interface Find {
  start: number;
  end: number;
  marker: string;
}

/** Replaces known secrets in a stranger's text, however that text spells them. */
export class SecretMask {
  /** Every form with its marker, by its first characters. */
  private readonly forms = new Map<string, Map<string, string>>();
  private readonly heads: RegExp | null;

  /** From each secret to the marker that stands for it. */
  constructor(secrets: Iterable<readonly [string, string]>) {
    for (const [secret, marker] of secrets) {
      if (secret.length < MIN_MASKED_LENGTH) continue;
      for (const form of formsOf(secret).filter(({ length }) => length >= MIN_MASKED_LENGTH)) {
        const head = form.slice(0, MIN_MASKED_LENGTH);
        this.forms.set(head, (this.forms.get(head) ?? new Map<string, string>()).set(form, marker));
      }
    }
    const heads = [...this.forms.keys()].map((head) => head.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'));
    this.heads = heads.length > 0 ? new RegExp(heads.join('|'), 'g') : null;
  }

  text(text: string): string {
    let masked = '';
    let done = 0;
    for (const { start, end, marker } of this.find(text, MAX_LAYERS).toSorted(byPlace)) {
      if (start >= done) masked += text.slice(done, start) + marker;
      done = Math.max(done, end);
    }
    return masked + text.slice(done);
  }

  /** A copy of parsed JSON. The texts under the `kept` names are the protocol's, and stay. */
  value<Value>(value: Value, kept: readonly string[] = []): Value {
    if (!this.heads) return value;
    if (typeof value === 'string') return this.text(value) as Value;
    if (Array.isArray(value)) return value.map((item: unknown) => this.value(item, kept)) as Value;
    if (!isRecord(value)) return value;
    const fields = Object.entries(value).map(([name, field]) => {
      if (kept.includes(name) && !isRecord(field)) return [name, field];
      const isFile = (name === 'blob' && 'uri' in value) || (name === 'data' && 'mimeType' in value);
      return [name, isFile && typeof field === 'string' ? this.file(field) : this.value(field, kept)];
    });
    return Object.fromEntries(fields) as Value;
  }

  /** In place, with its causes: callers tell errors by their class, and the log writes all that they hold. */
  error<Failure>(error: Failure, depth = 0): Failure {
    if (typeof error === 'string') return this.text(error) as Failure;
    const isOpen = error instanceof Error || Array.isArray(error) || isRecord(error);
    if (!isOpen || depth > MAX_ERROR_DEPTH) return error;
    for (const name of Object.getOwnPropertyNames(error)) {
      const field: unknown = Reflect.get(error, name);
      const value = this.error(field, depth + 1);
      if (value !== field) Reflect.defineProperty(error, name, { value, writable: true });
    }
    return error;
  }

  /** It has to stay base64. */
  private file(base64: string): string {
    const bytes = Buffer.from(base64, 'base64').toString('latin1');
    const masked = this.text(bytes);
    return masked === bytes ? base64 : Buffer.from(masked, 'latin1').toString('base64');
  }

  private find(text: string, layers: number): Find[] {
    const { heads } = this;
    if (!heads || text.length < MIN_MASKED_LENGTH) return [];
    const finds: Find[] = [];
    for (let head = heads.exec(text); head; head = heads.exec(text)) {
      const start = head.index;
      for (const [form, marker] of this.forms.get(head[0]) ?? []) {
        if (text.startsWith(form, start)) finds.push({ start, end: start + form.length, marker });
      }
      heads.lastIndex = start + 1;
    }
    const plain = layers > 0 ? unescaped(text) : text;
    const deeper = plain === text ? [] : this.find(plain, layers - 1);
    if (deeper.length === 0) return finds;
    const places = placesBeforeUnescaping(text, plain.length);
    const back = (place: number) => places[place] ?? text.length;
    return finds.concat(
      deeper.map(({ start, end, marker }) => ({ start: back(start), end: back(end), marker })),
    );
  }
}

const byPlace = (a: Find, b: Find): number => a.start - b.start || b.end - a.end;

function formsOf(secret: string): string[] {
  const bytes = Buffer.from(secret);
  const hex = bytes.toString('hex');
  const forms = [secret, secret.replaceAll(' ', '+'), bytes.toString('latin1'), hex, hex.toUpperCase()];
  // What looks like an escape inside a secret is undone with those around it.
  for (let layer = 0, form = secret; layer < MAX_LAYERS; layer++) forms.push((form = unescaped(form)));
  for (const encoding of ['base64', 'base64url'] as const) {
    forms.push(bytes.toString(encoding));
    // Inside a longer text it begins at any of three places; the characters at its edges depend on the neighbours.
    for (const shift of [0, 1, 2]) {
      const encoded = Buffer.concat([Buffer.alloc(shift), bytes]).toString(encoding);
      forms.push(encoded.slice(Math.ceil((shift * 4) / 3), Math.floor(((shift + bytes.length) * 4) / 3)));
    }
  }
  return forms;
}

function unescaped(text: string): string {
  // A long text has millions of escapes, but few different ones.
  const met = new Map<string, string>();
  return text.replace(ESCAPE, (escape) => {
    let character = met.get(escape);
    if (character === undefined) met.set(escape, (character = characterOf(escape)));
    return character;
  });
}

function characterOf(escape: string): string {
  const named = NAMED_ESCAPES[escape.toLowerCase()];
  if (named !== undefined) return named;
  if (escape.startsWith('%')) return Buffer.from(escape.replaceAll('%', ''), 'hex').toString();
  if (escape.length === 2) return escape.slice(1);
  const isDecimal = /^&#\d/.test(escape);
  return String.fromCharCode(Number.parseInt(escape.replace(/^(\\.|&#x?)/i, ''), isDecimal ? 10 : 16));
}

/** For each place of the unescaped text, the place in the text that it came from. */
function placesBeforeUnescaping(text: string, plainLength: number): Uint32Array {
  const places = new Uint32Array(plainLength + 1);
  let from = 0;
  let to = 0;
  for (const { 0: escape, index } of text.matchAll(ESCAPE)) {
    while (from < index) places[to++] = from++;
    for (let left = characterOf(escape).length; left > 0; left--) places[to++] = index;
    from += escape.length;
  }
  while (to <= plainLength) places[to++] = from++;
  return places;
}
