/*
 * Turns items and meta into the bytes of a zip archive. The files are produced one by one, hashed,
 * compressed in chunks and collected in memory; generators yield between chunks so that inSlices
 * can spread the work out. The manifest goes in last, because it lists the checksum of every file
 * before it, and has none of its own.
 */
import { ServiceError, sha256 } from '#main/lib/index.ts';
import { inSlices } from '../inSlices.ts';
import { MAX_PLUGIN_BYTES, MAX_PLUGIN_ITEMS, PLUGIN_LIMITS } from '../limits.ts';
import {
  countItems,
  type PackageItems,
  PluginManifestSchema,
  type PluginMeta,
  type PluginPayload,
} from './items.ts';
import { FENCE, PATHS, PLUGIN_FORMAT, PLUGIN_MANIFEST_PATH, PLUGIN_SPEC_VERSION } from './layout.ts';

/** Compressed in one go: a few milliseconds. */
const CHUNK_BYTES = 128 * 1024;

const json = (value: unknown) => JSON.stringify(value, null, 2);

/**
 * A path is made by joining its two halves with the slug: ['agents/', '.json'] and "writer" give
 * "agents/writer.json". Two items of one kind must not share a slug, or they would share a path.
 */
function* filesOf(items: PackageItems): Generator<[path: string, text: string]> {
  for (const kind of ['agents', 'customTools', 'playbooks', 'connections'] as const) {
    for (const item of items[kind]) yield [PATHS[kind].join(item.slug), json(item)];
  }
  for (const kind of ['knowledgeDocs', 'skills'] as const) {
    for (const { frontmatter, body } of items[kind]) {
      yield [PATHS[kind].join(frontmatter.slug), `${FENCE}\n${json(frontmatter)}\n${FENCE}\n\n${body}\n`];
    }
  }
  // All sources of one playbook go into a single file as an array.
  for (const [slug, sources] of Map.groupBy(items.playbookSources, ({ playbookSlug }) => playbookSlug)) {
    yield [PATHS.playbookSources.join(slug), json(sources)];
  }
  for (const kind of ['hooks', 'todos'] as const) {
    if (items[kind].length > 0) yield [PATHS[kind], json(items[kind])];
  }
}

/** The bytes of a plugin file. One that no installation would read is refused. */
export async function buildPackage({
  meta,
  ...payload
}: PluginPayload & { meta: PluginMeta }): Promise<Buffer> {
  const { Zip, ZipDeflate } = await import('fflate');
  const packed: Uint8Array[] = [];
  const zip = new Zip((error, chunk) => {
    if (error) throw error;
    packed.push(chunk);
  });
  const checksums: Record<string, string> = {};
  const itemCount = Object.values(countItems(payload)).reduce((sum, count) => sum + count);
  let totalBytes = 0;

  function* pack(path: string, bytes: Buffer) {
    // Counts bytes before compression, the manifest's included, and checks before the entry is
    // added.
    totalBytes += bytes.length;
    if (itemCount > MAX_PLUGIN_ITEMS || totalBytes > MAX_PLUGIN_BYTES) {
      const message = `This is more than one plugin can hold (${PLUGIN_LIMITS}). Share agents and playbooks one at a time.`;
      throw new ServiceError('PAYLOAD_TOO_LARGE', message);
    }
    const entry = new ZipDeflate(path, { level: 6, mem: 4 });
    zip.add(entry);
    // The last push must carry the final flag. For 300,000 bytes the chunks start at 0, 131,072
    // and 262,144, and only the third is final. Empty input would push nothing and leave the entry
    // open; filesOf yields no empty text.
    for (let at = 0; at < bytes.length; at += CHUNK_BYTES) {
      entry.push(bytes.subarray(at, at + CHUNK_BYTES), at + CHUNK_BYTES >= bytes.length);
      yield;
    }
  }

  function* packAll() {
    for (const [path, text] of filesOf(payload)) {
      const bytes = Buffer.from(text);
      // Hashes the uncompressed bytes, so a reader compares after unpacking.
      checksums[path] = sha256(bytes);
      yield* pack(path, bytes);
    }
    // Throws if the meta does not fit the schema, for example when the name is empty.
    const manifest = PluginManifestSchema.parse({
      format: PLUGIN_FORMAT,
      specVersion: PLUGIN_SPEC_VERSION,
      ...meta,
      contents: countItems(payload),
      prerequisites: payload.prerequisites,
      checksums,
    });
    yield;
    yield* pack(PLUGIN_MANIFEST_PATH, Buffer.from(json(manifest)));
  }

  await inSlices(packAll(), () => {});
  zip.end();
  // The memory is not zeroed, so the size must be the exact sum of the chunks, each of which is
  // then copied to where the previous one ended.
  const archive = Buffer.allocUnsafeSlow(packed.reduce((size, chunk) => size + chunk.length, 0));
  let filled = 0;
  await inSlices(packed, (chunk) => {
    archive.set(chunk, filled);
    filled += chunk.length;
  });
  return archive;
}
