const REDACTED = '[redacted]';

/** Of bounded length, so that a long text without blanks costs no more than its length. */
const SECRET_NAME = String.raw`[\w.-]{0,40}(?:passw(?:or)?d|pwd|secret|token(?!s)|api[_-]?key|access[_-]?key|private[_-]?key|credential)[\w.-]{0,40}`;

const PATTERNS: readonly [RegExp, string][] = [
  [/-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/g, REDACTED],
  // Who signs in to an address: scheme://name:password@host
  [/(\b[a-z][a-z0-9+.-]{0,20}:\/\/)[^\s/?#@:]*:[^\s/?#@]+@/gi, `$1${REDACTED}@`],
  [/\b(Bearer|Basic)\s+(?=[\w.~+/-]{0,200}[\d=])[\w.~+/=-]{8,}/gi, `$1 ${REDACTED}`],
  // Keys and tokens that name their maker, and signed tokens. Words that begin alike have no digits.
  [
    /\b(?:sk-|[rs]k_|pk_live_|whsec_|gh[pousr]_|github_pat_|glpat-|xox[a-z]-|xapp-|AIza|ya29\.|GOCSPX-|AKIA|ASIA|tvly-|npm_|lin_api_|secret_|ntn_)(?=[\w./+=-]{0,40}\d)[\w./+=-]{12,}/g,
    REDACTED,
  ],
  [/\beyJ[\w-]{8,}\.[\w-]+(?:\.[\w-]*)?/g, REDACTED],
  // A value behind a name that tells what it is: token=…, "apiKey": "…", --password …
  [new RegExp(String.raw`(["']?\b${SECRET_NAME}["']?\s*[:=]\s*)"[^"\n]*"`, 'gi'), `$1"${REDACTED}"`],
  [new RegExp(String.raw`(["']?\b${SECRET_NAME}["']?\s*[:=]\s*)'[^'\n]*'`, 'gi'), `$1'${REDACTED}'`],
  [new RegExp(String.raw`(\b${SECRET_NAME}\s*[:=]\s*)(?!["'[])[^\s&,;)}\]]+`, 'gi'), `$1${REDACTED}`],
  [new RegExp(String.raw`(--${SECRET_NAME}\s+)(?!-)\S+`, 'gi'), `$1${REDACTED}`],
];

/** A text without the secrets in it that can be told by their form or by the name before them. */
export function redactSecrets(text: string): string {
  return PATTERNS.reduce((redacted, [pattern, replacement]) => redacted.replace(pattern, replacement), text);
}

/** A copy in which every text has passed the redaction; keys and other values stay as they are. */
export function redactSecretsDeep<Value>(value: Value): Value {
  return redactValue(value, new WeakMap()) as Value;
}

function redactValue(value: unknown, seen: WeakMap<object, unknown>): unknown {
  if (typeof value === 'string') return redactSecrets(value);
  if (typeof value !== 'object' || value === null) return value;
  const isRecord = [Object.prototype, null].includes(Object.getPrototypeOf(value) as object | null);
  if (!Array.isArray(value) && !isRecord) return value;

  const known = seen.get(value);
  if (known) return known;
  if (Array.isArray(value)) {
    const list: unknown[] = [];
    seen.set(value, list);
    for (const item of value) list.push(redactValue(item, seen));
    return list;
  }
  const record: Record<string, unknown> = {};
  seen.set(value, record);
  for (const [key, item] of Object.entries(value)) {
    Object.defineProperty(record, key, {
      value: redactValue(item, seen),
      enumerable: true,
      writable: true,
      configurable: true,
    });
  }
  return record;
}
