import type { FieldShape } from '../toolSchemas.ts';

/** The names under which tools hand on a list of records. */
export const LIST_FIELDS: readonly string[] = ['items', 'results', 'records', 'hits', 'unseen', 'rows'];

const SYNONYMS: readonly (readonly string[])[] = [
  LIST_FIELDS,
  ['url', 'link', 'href', 'uri'],
  ['content', 'text', 'body', 'markdown', 'draft'],
  ['title', 'subject', 'headline'],
  ['summary', 'description', 'snippet'],
];

/** From an input's name to the names of the upstream fields that may supply it, all in lower case. */
export const FIELD_ALIASES: ReadonlyMap<string, readonly string[]> = new Map([
  ...SYNONYMS.flatMap((names) => names.map((name) => [name, names] as const)),
  ['source', ['content', 'text', 'body', 'markdown']],
]);

export const isAliasOf = (input: string, upstreamField: string): boolean =>
  FIELD_ALIASES.get(input.toLowerCase())?.includes(upstreamField.toLowerCase()) ?? false;

/** Nothing converts a value on its way from one step to the next. */
export const shapesFit = (have: FieldShape, want: FieldShape): boolean =>
  have === want || have === 'unknown' || want === 'unknown';

/** Only conversions from which the value can be had back whole. */
const ADAPTERS: readonly { id: string; detail: string; have: readonly FieldShape[]; want: FieldShape }[] = [
  { id: 'to_text', detail: 'write the value as text', have: ['number', 'boolean'], want: 'string' },
  { id: 'to_json_text', detail: 'write the value as JSON text', have: ['object', 'array'], want: 'string' },
  {
    id: 'wrap_in_list',
    detail: 'wrap the value in a list of one',
    have: ['object', 'string', 'number', 'boolean'],
    want: 'array',
  },
];

export const findAdapter = (have: FieldShape, want: FieldShape): { id: string; detail: string } | undefined =>
  ADAPTERS.find((adapter) => adapter.want === want && adapter.have.includes(have));

/** The last word of the name decides: `account_id` is an account, `email_body` is a text. */
const CONSEQUENTIAL_FIELD = new RegExp(
  '^(?:to|from|address(?:es)?)$|(?:^|_)(?:' +
    'b?cc|recipient|e_?mail|phone|channel|assignee|attendee|invitee|' +
    'account|payee|customer|vendor|iban|amount|price|currency|' +
    '(?:to|from)_(?:address|number)|destination|path' +
    ')(?:e?s)?(?:_(?:id|address|number|name|ref|cent)(?:e?s)?)?$',
);

export const toSnakeCase = (name: string): string =>
  name
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .replaceAll('-', '_')
    .toLowerCase();

/** Whether the field decides whom a call reaches, whose money moves or how much. */
export const isConsequentialField = (name: string): boolean => CONSEQUENTIAL_FIELD.test(toSnakeCase(name));

const RECIPIENT_FIELD =
  /^(?:to|recipients?|channel|e?mail|target|value)(?:_(?:id|name|e?mail|address(?:es)?|recipients?))*$/;

/** Whether the field says whom a message goes to. */
export const isRecipientField = (name: string): boolean => RECIPIENT_FIELD.test(toSnakeCase(name));

/** Filled in when a call to a data source is dispatched. */
export const RUNTIME_INJECTED_FIELDS: ReadonlySet<string> = new Set(['credentials', 'sources']);

/** In characters; a longer text is prose rather than a value. */
export const PROSE_THRESHOLD = 200;

/** Inputs that rightly hold prose, in lower case. */
export const FREE_TEXT_VALUE_FIELDS: ReadonlySet<string> = new Set([
  'body',
  'code',
  'content',
  'description',
  'goal',
  'html',
  'instructions',
  'markdown',
  'message',
  'notes',
  'prompt',
  'question',
  'rubric',
  'sql',
  'summary',
  'template',
  'text',
]);

/** A text under one of these names, in lower case, shows that a result was saved. */
export const DURABLE_OUTPUT_KEYS: ReadonlySet<string> = new Set([
  'id',
  'artifactid',
  'artifact_id',
  'documentid',
  'document_id',
  'fileid',
  'file_id',
  'spreadsheetid',
  'path',
  // What the record tools answer with: they save a whole collection.
  'collection',
]);

/** A text under one of these names, in lower case, shows that a service took a message. */
export const DELIVERY_RECEIPT_KEYS: ReadonlySet<string> = new Set([
  'id',
  'messageid',
  'message_id',
  'deliveryid',
  'receiptid',
  'sid',
  'ts',
  'permalink',
]);
