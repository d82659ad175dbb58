/*
 * Turns the bytes of an archive into a manifest and typed items, held in memory throughout. The
 * bytes are unpacked into a map from path to content, which every later step reads. The manifest
 * comes first, because its checksums must hold before an item is parsed. The items are then
 * collected by path and checked against their schemas. Failures of these steps leave as one error
 * type whose code tells the caller what to say, and a format version that is too new takes
 * precedence over errors in the items.
 */
import { z } from 'zod';
import { unpackArchive, UnreadableFileError } from '#main/files/index.ts';
import { sha256 } from '#main/lib/index.ts';
import { MAX_PLUGIN_BYTES, MAX_PLUGIN_ITEMS, MAX_PLUGIN_MB } from '../limits.ts';
import {
  AgentFileSchema,
  ConnectionFileSchema,
  CustomToolFileSchema,
  HookFileSchema,
  KnowledgeDocFrontmatterSchema,
  type PackageItems,
  PlaybookFileSchema,
  PlaybookSourceFileSchema,
  type PluginManifest,
  PluginManifestSchema,
  type PluginPackage,
  SkillFrontmatterSchema,
  TodoFileSchema,
} from './items.ts';
import { FENCE, isCompatible, PATHS, PLUGIN_FORMAT, PLUGIN_MANIFEST_PATH } from './layout.ts';

/**
 * The import dialog keeps a message for each code in a record keyed by this type, so a code added
 * here needs a message there.
 */
export type PackageFault =
  | 'PARSE_ERROR'
  | 'BAD_FORMAT'
  | 'MISSING_MANIFEST'
  | 'CHECKSUM_MISMATCH'
  | 'TOO_LARGE'
  | 'UNSAFE'
  | 'NEWER_VERSION';

/**
 * Callers branch on `code`, while the message is detail that may name a path or a value from the
 * package.
 */
export class PluginPackageError extends Error {
  override readonly name = 'PluginPackageError';
  readonly code: PackageFault;

  constructor(code: PackageFault, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

type Files = Map<string, Uint8Array>;

/** Fails with a `PluginPackageError`. Nothing of the archive is written to the disk. */
export async function readPackage(bytes: Uint8Array): Promise<PluginPackage> {
  const files = await unpack(bytes);
  const manifest = readManifest(files);
  // A file that is listed but absent counts as a mismatch too, so a package that lost a file is
  // refused before its items are read.
  for (const [path, digest] of Object.entries(manifest.checksums)) {
    const file = files.get(path);
    if (!file) throw new PluginPackageError('CHECKSUM_MISMATCH', `Declared file missing: ${path}`);
    if (sha256(file) !== digest)
      throw new PluginPackageError('CHECKSUM_MISMATCH', `Checksum mismatch: ${path}`);
  }
  // A newer package whose items still parse is returned as if it were current, so callers ask
  // `isCompatible` themselves.
  try {
    return { manifest, ...readItems(files) };
  } catch (cause) {
    // Asked before the cause is looked at: contents in a newer format fail in ways that would
    // otherwise read as damage.
    if (!isCompatible(manifest)) {
      throw new PluginPackageError('NEWER_VERSION', `Format version ${manifest.specVersion}`, { cause });
    }
    // Keeps codes such as TOO_LARGE from the item count. A schema error or a repeated slug has no
    // code yet and becomes PARSE_ERROR.
    if (cause instanceof PluginPackageError) throw cause;
    throw new PluginPackageError('PARSE_ERROR', `Failed to parse package contents: ${reasonOf(cause)}`, {
      cause,
    });
  }
}

const unpack = (bytes: Uint8Array): Promise<Files> =>
  unpackArchive(bytes, MAX_PLUGIN_BYTES).catch((cause: unknown) => {
    // Errors that do not concern the archive pass through unchanged.
    if (!(cause instanceof UnreadableFileError)) throw cause;
    if (cause.reason === 'too_large') {
      throw new PluginPackageError('TOO_LARGE', `Unpacks to more than ${MAX_PLUGIN_MB} MB`, { cause });
    }
    if (cause.reason === 'unsafe') throw new PluginPackageError('UNSAFE', 'Unsafe entry', { cause });
    // Cut off on its way, or changed: it is still no other kind of file.
    if (Buffer.from(bytes.subarray(0, 2)).toString('latin1') === 'PK') {
      // Zip files begin with these two letters, so the file was meant as an archive and is
      // reported as damaged, not as the wrong kind.
      throw new PluginPackageError('PARSE_ERROR', 'Its archive cannot be unpacked', { cause });
    }
    throw new PluginPackageError('BAD_FORMAT', 'Not a valid zip archive', { cause });
  });

/**
 * For a schema error only the first issue is told: path ['author', 'name'] with message 'Required'
 * gives "author.name: Required". An issue at the root has an empty path, which the filter drops
 * together with its colon.
 */
function reasonOf(error: unknown): string {
  const issue = error instanceof z.ZodError ? error.issues[0] : undefined;
  if (issue) return [issue.path.join('.'), issue.message].filter(Boolean).join(': ');
  return error instanceof Error ? error.message : String(error);
}

/**
 * Malformed UTF-8 does not throw here but becomes replacement characters, so bad bytes surface
 * later, if at all, in JSON or schema checks.
 */
const decode = (file: Uint8Array): string => new TextDecoder().decode(file);

function readManifest(files: Files): PluginManifest {
  const file = files.get(PLUGIN_MANIFEST_PATH);
  if (!file) throw new PluginPackageError('MISSING_MANIFEST', `Missing ${PLUGIN_MANIFEST_PATH}`);
  let manifest: PluginManifest;
  // Declared outside the `try` so that the `catch` can look at it. It stays undefined when the
  // JSON itself is broken, and the version check then finds nothing.
  let given: unknown;
  try {
    given = JSON.parse(decode(file));
    manifest = PluginManifestSchema.parse(given);
  } catch (cause) {
    // A later version may describe its contents in another way.
    const { data: later } = PluginManifestSchema.pick({ format: true, specVersion: true }).safeParse(given);
    // Two fields are enough to recognize a later version, even when the rest of its manifest no
    // longer fits the schema.
    if (later?.format === PLUGIN_FORMAT && !isCompatible(later)) {
      throw new PluginPackageError('NEWER_VERSION', `Format version ${later.specVersion}`, { cause });
    }
    throw new PluginPackageError('BAD_FORMAT', `Invalid manifest: ${reasonOf(cause)}`, { cause });
  }
  if (manifest.format === PLUGIN_FORMAT) return manifest;
  throw new PluginPackageError('BAD_FORMAT', `Unexpected format: ${manifest.format}`);
}

function readItems(files: Files): PackageItems {
  // Sorted so that the order of items, and which fault is met first, does not hang on the order of
  // entries in the archive.
  const paths = [...files.keys()].toSorted();
  // A string must equal the whole path, while a pair is a prefix and a suffix: ['a/', '.json']
  // takes 'a/x.json' and also 'a/b/x.json'.
  const pathsOf = (place: string | readonly [string, string]) =>
    paths.filter((path) =>
      typeof place === 'string' ? path === place : path.startsWith(place[0]) && path.endsWith(place[1]),
    );
  function textAt(path: string): string {
    const file = files.get(path);
    if (!file) throw new PluginPackageError('PARSE_ERROR', `Missing file: ${path}`);
    return decode(file);
  }
  const jsonAt = (path: string) => parseJson(textAt(path), `Invalid JSON: ${path}`);

  // One count for all kinds together, so the limit holds for the package and not for each folder.
  let count = 0;
  function parseItem<Item>(schema: z.ZodType<Item>, value: unknown): Item {
    // Counted before parsing: with a limit of 10,000 the 10,001st entry throws, however many more
    // its list holds.
    if (++count > MAX_PLUGIN_ITEMS) throw new PluginPackageError('TOO_LARGE', 'Too many items');
    return schema.parse(value);
  }

  // One file holds one item here; `lists` below reads many from one file, and `documents` reads
  // JSON frontmatter followed by text.
  const records = <Item>(kind: keyof typeof PATHS, schema: z.ZodType<Item>) =>
    pathsOf(PATHS[kind]).map((path) => parseItem(schema, jsonAt(path)));
  const lists = <Item>(kind: keyof typeof PATHS, schema: z.ZodType<Item>) =>
    pathsOf(PATHS[kind]).flatMap((path) => {
      const list = jsonAt(path);
      return Array.isArray(list) ? list.map((entry) => parseItem(schema, entry)) : [];
    });
  const documents = <Item>(kind: keyof typeof PATHS, schema: z.ZodType<Item>) =>
    pathsOf(PATHS[kind]).map((path) => {
      const { frontmatter, body } = splitFrontmatter(textAt(path));
      return { frontmatter: parseItem(schema, frontmatter), body };
    });

  const items = {
    agents: records('agents', AgentFileSchema),
    knowledgeDocs: documents('knowledgeDocs', KnowledgeDocFrontmatterSchema),
    skills: documents('skills', SkillFrontmatterSchema),
    customTools: records('customTools', CustomToolFileSchema),
    playbooks: records('playbooks', PlaybookFileSchema),
    playbookSources: lists('playbookSources', PlaybookSourceFileSchema),
    hooks: lists('hooks', HookFileSchema),
    todos: lists('todos', TodoFileSchema),
    connections: records('connections', ConnectionFileSchema),
  };
  // Throws a plain error, which `readPackage` turns into PARSE_ERROR.
  requireUniqueSlugs(items);
  return items;
}

/** Of two items with one slug the owner could be shown one, and get the other. */
function requireUniqueSlugs({ playbookSources: _sources, hooks: _hooks, ...named }: PackageItems): void {
  // Compared within one kind, since each kind gets its own map of slugs: an agent and a skill may
  // share one.
  for (const items of Object.values(named)) {
    // An item without a slug adds nothing to the list, so several of them are no duplicates.
    const slugs = items.flatMap((item) => ('frontmatter' in item ? item.frontmatter : item).slug ?? []);
    if (new Set(slugs).size < slugs.length) throw new Error('Two items have the same slug');
  }
}

function parseJson(text: string, refusal: string): unknown {
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new PluginPackageError('PARSE_ERROR', refusal, { cause });
  }
}

/**
 * With F as the fence, the lines F, {"a":1}, F, an empty one, Hi and a last empty one give the
 * frontmatter {"a":1} and the body "Hi". One newline at most is dropped at either end of the body,
 * so further blank lines survive.
 */
export function splitFrontmatter(text: string): { frontmatter: unknown; body: string } {
  const [first = '', ...lines] = text.split('\n');
  if (first.trim() !== FENCE)
    throw new PluginPackageError('PARSE_ERROR', 'Markdown file missing frontmatter fence');
  // The first closing fence ends the block, so a fence line further down stays part of the body.
  // Trimming also accepts fence lines that end in a carriage return.
  const end = lines.findIndex((line) => line.trim() === FENCE);
  if (end === -1) throw new PluginPackageError('PARSE_ERROR', 'Unterminated frontmatter block');
  return {
    frontmatter: parseJson(lines.slice(0, end).join('\n'), 'Frontmatter is not valid JSON'),
    body: lines
      .slice(end + 1)
      .join('\n')
      .replace(/^\n/, '')
      .replace(/\n$/, ''),
  };
}
