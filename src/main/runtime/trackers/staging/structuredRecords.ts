/*
 * Reads tool results whose shape is not known beforehand. One function walks through lists and the
 * objects around them and collects whatever has an address; the other reduces a value to plain
 * text.
 */
import { isRecord, textOf } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';
import { isTextBlock } from '#shared/readableOutput.ts';

export interface StructuredRecord {
  url: string;
  title?: string;
  content: string;
}

const URL_FIELDS = ['url', 'link', 'href', 'permalink', 'webUrl', 'web_url', 'htmlUrl', 'html_url', 'uri'];
const TITLE_FIELDS = ['title', 'name', 'subject', 'headline'];
const CONTENT_FIELDS = ['content', 'text', 'body', 'snippet', 'description', 'summary'];
const RECORD_LIST_FIELDS = [
  'content',
  'results',
  'records',
  'hits',
  'items',
  'opportunities',
  'messages',
  'events',
  'files',
  'entries',
  'data',
];
/**
 * Going from an object to its list and from the list to an element takes one step each, so six
 * steps reach through three nested lists. The limit also ends the walk on a value that contains
 * itself.
 */
const MAX_DEPTH = 6;

/** The records with an address in what a connection's tool returned, however deep they stand. */
export function structuredRecords(result: unknown): StructuredRecord[] {
  const found: StructuredRecord[] = [];
  const walk = (value: unknown, depth: number): void => {
    if (value == null || depth > MAX_DEPTH) return;
    if (Array.isArray(value)) {
      for (const element of value) walk(isTextBlock(element) ? parseJson(element.text) : element, depth + 1);
    } else if (isRecord(value)) {
      const url = firstText(value, URL_FIELDS);
      const title = firstText(value, TITLE_FIELDS);
      // A record without text gets its address as content, so `content` is set either way. The
      // search goes on below it, and repeated addresses are not merged here.
      if (url) found.push({ url, ...(title && { title }), content: firstText(value, CONTENT_FIELDS) ?? url });
      for (const field of RECORD_LIST_FIELDS) if (Array.isArray(value[field])) walk(value[field], depth + 1);
    }
  };
  walk(result, 0);
  return found;
}

/**
 * The order of `fields` decides, not the order within the record.
 */
const firstText = (record: Record<string, unknown>, fields: readonly string[]): string | undefined =>
  fields.map((field) => textOf(record[field])).find((text) => text !== undefined);

export function flattenText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return value.map(flattenText).join('\n');
  if (!isRecord(value)) return '';
  if (typeof value.text === 'string') return value.text;
  if (Array.isArray(value.content)) return flattenText(value.content);
  // Stringifying throws on a value that contains itself or holds a BigInt; such a value counts as
  // having no text.
  try {
    return JSON.stringify(value);
  } catch {
    return '';
  }
}
