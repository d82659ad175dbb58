import { MAX_UNPACKED_BYTES, unpackArchive, UnreadableFileError } from '#main/files/index.ts';
import { decodeText } from '#shared/decodeText.ts';
import { plainTextOf } from '#shared/documents/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { SecretHit } from '#shared/secretHit.ts';
import type { ConnectionFile, PackageItems } from '../format/items.ts';
import { inSlices } from '../inSlices.ts';
import {
  findDoubts,
  findSecret,
  findSecretInArgs,
  type FoundSecret,
  mask,
  MIN_SECRET_CHARS,
} from './findSecret.ts';

const STEP = ' ▸ ';
const SECRET_VARIABLE = /(?:TOKEN|KEY|SECRET|PASSWORD|PASSWD)$/i;
const MIN_HEADER_CHARS = 16;

/** Fields whose label is not their name written out. */
const LABELS = new Map([['configJson', 'Settings']]);

/** Where a line or a cell ends. Other tags may cut a key in two. */
const TEXT_END = /<\/(?:\w+:p|si|c|text|(?:dc|cp):\w+)>|<\w+:(?:br|tab)\b[^<>]*>/g;

export interface PackageScan {
  blocking: SecretHit[];
  /** With the passages about which the owner is asked. */
  doubtful: SecretHit[];
  /** By slug. */
  connections: Map<string, SecretHit>;
}

/** Every text inside a value, with the keys that lead to it. */
export function* strings(value: unknown, path = ''): Generator<{ text: string; path: string }> {
  if (typeof value === 'string') yield { text: value, path };
  else if (Array.isArray(value)) for (const item of value) yield* strings(item, path);
  else if (isRecord(value)) {
    for (const [key, inner] of Object.entries(value)) yield* strings(inner, path ? path + STEP + key : key);
  }
}

/** A name that holds the secret must not repeat it. */
const itemPlace = (kind: string, name: string): string => `${kind} “${findSecret(name) ? mask(name) : name}”`;

const labelOf = (field: string): string =>
  LABELS.get(field) ??
  field.charAt(0).toUpperCase() + field.slice(1).replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);

/**
 * The first secret of a field, or else all that may be one. A text is read behind its key, which may be all that tells
 * a secret: `apiKey`.
 */
function check(place: string, value: unknown): SecretHit[] {
  const doubts: SecretHit[] = [];
  for (const { text, path } of strings(value)) {
    const where = path ? place + STEP + path : place;
    const found = findSecret(path ? `${path}: ${text}` : text);
    if (found) return [{ where, ...found }];
    doubts.push(...findDoubts(text).map((doubt) => ({ where, ...doubt })));
  }
  // A key of an object, or the value of an input that is named after a secret.
  const found = typeof value === 'object' && findSecret(JSON.stringify(value, namedValue));
  return found ? [{ where: place, ...found }] : doubts;
}

function namedValue(_key: string, value: unknown): unknown {
  if (typeof value === 'string') return '';
  const given = isRecord(value) ? (value.value ?? value.defaultValue) : undefined;
  if (!isRecord(value) || typeof value.name !== 'string' || typeof given !== 'string') return value;
  return { [`${value.name}=${given}`]: null };
}

/** Every field, so that one which a later version adds is scanned as well. Slugs are made of names, and come last. */
export function scanFields(
  kind: string,
  name: string,
  { slug, ...fields }: Record<string, unknown>,
): SecretHit[] {
  return Object.entries({ ...fields, slug }).flatMap(([field, value]) =>
    check(itemPlace(kind, name) + STEP + labelOf(field), value),
  );
}

/** As it reads, where styles may cut a key in two, and as it is stored, with the addresses of its links. */
function scanBody(where: string, body: string): SecretHit[] {
  const read = body.startsWith('{') ? plainTextOf(body, 'blocknote') : body;
  const found = findSecret(read) ?? (read === body ? null : findSecret(body));
  return (found ? [found] : findDoubts(read)).map((hit) => ({ where, ...hit }));
}

const DATA_IMAGE = /data:image\/[\w.+-]{1,40};base64,[A-Za-z\d+/=]*/gi;

/** The letters of an embedded picture spell anything sooner or later. */
export function scanDocument(
  name: string,
  text: string,
  folder: string | null,
): Pick<PackageScan, 'blocking' | 'doubtful'> {
  const where = itemPlace('the text of', name);
  const parts = [name, text.replace(DATA_IMAGE, ''), folder ?? ''];
  const { blocking, doubtful } = sorted(parts.flatMap((part) => scanBody(where, part)));
  return { blocking: blocking.slice(0, 1), doubtful };
}

export const sorted = (hits: readonly SecretHit[]): Pick<PackageScan, 'blocking' | 'doubtful'> => ({
  blocking: hits.filter(({ passage }) => passage === undefined),
  doubtful: hits.filter(({ passage }) => passage !== undefined),
});

function* hitsIn(items: PackageItems): Generator<SecretHit[]> {
  for (const agent of items.agents) {
    const tools = agent.tools.filter((name) => !/^(?:mcp|custom)_/.test(name));
    yield scanFields('Agent', agent.name, { ...agent, tools });
  }
  for (const { frontmatter, body } of items.knowledgeDocs) {
    yield scanBody(itemPlace('Doc', frontmatter.title), body);
    yield scanFields('Doc', frontmatter.title, frontmatter);
  }
  for (const { frontmatter, body } of items.skills) {
    yield scanFields('Skill', frontmatter.name, frontmatter);
    yield scanBody(`${itemPlace('Skill', frontmatter.name)}${STEP}Instructions`, body);
  }
  for (const tool of items.customTools) yield scanFields('Custom tool', tool.name, tool);
  for (const playbook of items.playbooks) yield scanFields('Workflow', playbook.name, playbook);
  for (const source of items.playbookSources) yield scanFields('Source', source.label, source);
  for (const hook of items.hooks) yield scanFields('Automation', hook.name, hook);
  for (const todo of items.todos) yield scanFields('To-do', todo.title, todo);
  // Its name stays behind in the names of its tools even when the connection is left out.
  for (const { name, type } of items.connections) yield scanFields('Connection', name, { name, type });
}

export async function scanPackage(items: PackageItems): Promise<PackageScan> {
  const connections = new Map<string, SecretHit>();
  for (const connection of items.connections) {
    const hit = scanConnection(connection);
    if (hit) connections.set(connection.slug, hit);
  }
  return { ...sorted((await inSlices(hitsIn(items), (hits) => hits)).flat()), connections };
}

export function scanConnection(connection: ConnectionFile): SecretHit | null {
  for (const [part, found] of connectionFindings(connection)) {
    if (found) return { where: itemPlace('Connection', connection.name) + STEP + part, ...found };
  }
  return null;
}

function* connectionFindings({
  config,
  description,
}: ConnectionFile): Generator<[string, FoundSecret | null]> {
  if (config.transport === 'stdio') {
    yield ['command', findSecretInArgs([config.command, ...config.args])];
    for (const [name, value] of Object.entries(config.env)) {
      const isSecret = findSecret(value) || (value.length >= MIN_SECRET_CHARS && SECRET_VARIABLE.test(name));
      if (isSecret) yield ['environment', { what: `${name} in the environment`, masked: mask(value) }];
    }
  }
  if ('url' in config) yield ['address', findSecret(config.url)];
  for (const [name, value] of Object.entries('headers' in config ? config.headers : {})) {
    if (findSecret(value) || value.length >= MIN_HEADER_CHARS) {
      yield ['headers', { what: `${name} header`, masked: mask(value) }];
    }
  }
  yield ['description', findSecret(description) ?? findDoubts(description)[0] ?? null];
}

/**
 * The first secret in a document's original file, which holds more than the document's text shows: what was deleted
 * since the import, comments, headers, notes, scripts. Of a PDF, the document's text is all that can be read.
 */
export async function scanFile(format: string, bytes: Buffer): Promise<FoundSecret | null> {
  if (format === 'pdf') return null;
  const findAny = (text: string) => findSecret(text) ?? findDoubts(text)[0] ?? null;
  if (format === 'html') return findAny(decodeText(bytes).replaceAll(/;base64,[A-Za-z\d+/=]*/g, ''));
  const parts = await unpackArchive(bytes, MAX_UNPACKED_BYTES).catch((error: unknown) => {
    if (error instanceof UnreadableFileError) return [];
    throw error;
  });
  const found = await inSlices(parts, ([path, part]) => {
    if (!/\.(?:xml|rels)$/i.test(path)) return null;
    const xml = new TextDecoder().decode(part);
    // The addresses of links stand in attributes.
    return /\.rels$/i.test(path)
      ? findSecret(xml)
      : findAny(xml.replaceAll(TEXT_END, '\n').replaceAll(/<[^<>]*>/g, ''));
  });
  return found.find(Boolean) ?? null;
}
