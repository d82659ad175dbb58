/*
 * Decides what of an assembled payload may leave, and prepares the package's own details. The scan
 * in prepareShare comes first and yields two lists: blocking hits are for refuseIfBlocked,
 * doubtful ones for askAboutDoubts. Neither is called by prepareShare itself, so whoever shares
 * must act on both lists. For an item that goes to the organization, buildSharePackage runs the
 * whole sequence and returns the lists to its caller.
 */
import { appVersion } from '#main/config/index.ts';
import { scrubConnectionSecrets } from '#main/connections/index.ts';
import { timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { countOf } from '#shared/countOf.ts';
import { blockingMessage, type SecretHit } from '#shared/secretHit.ts';
import { describePackage } from '../describePackage.ts';
import { buildPackage } from '../format/buildPackage.ts';
import type { PluginMeta } from '../format/items.ts';
import { slugify } from '#shared/slugify.ts';
import { scanPackage, type PackageScan } from '../secrets/scanPackage.ts';
import type { AssembledPayload, LeftOut } from './assemblePayload.ts';
import type { Seed } from './closure.ts';
import { buildEntityPayload } from './gatherRows.ts';

/**
 * The payload has already lost its connections with secrets, but the hits in blocking and doubtful
 * are still unresolved.
 */
export type PreparedShare = AssembledPayload & Pick<PackageScan, 'blocking' | 'doubtful'>;

/** Scans a payload. A connection with a secret is left out, and the others lose every value that might be one. */
export async function prepareShare({
  payload,
  leftOut,
  agentKeys,
}: AssembledPayload): Promise<PreparedShare> {
  // Scans the configs as they were stored: after scrubbing, a connection with a secret could no
  // longer be told from one without.
  const { connections: hits, ...found } = await scanPackage(payload);
  const connections = payload.connections
    .filter(({ slug }) => !hits.has(slug))
    .map((connection) => ({ ...connection, config: scrubConnectionSecrets(connection.config) }));
  // Goes through the original connections, since those to be reported are no longer in the
  // filtered list.
  const withSecrets = payload.connections.flatMap(({ slug, name }): LeftOut[] => {
    const hit = hits.get(slug);
    if (!hit) return [];
    return [
      {
        kind: 'connection',
        name: name || slug,
        reason: `its settings contain ${hit.what}. Teammates add their own.`,
      },
    ];
  });
  return { payload: { ...payload, connections }, leftOut: [...leftOut, ...withSecrets], agentKeys, ...found };
}

/**
 * Takes the first hit only; with an empty list it is undefined and nothing is thrown. An owner
 * with three hits sees them one attempt at a time.
 */
export function refuseIfBlocked([hit]: readonly SecretHit[]): void {
  if (hit) throw new ServiceError('BAD_REQUEST', blockingMessage(hit));
}

/**
 * Keeps the dialog readable. With 11 hits, 8 are shown and a last line counts the remaining 3.
 */
const MOST_PASSAGES = 8;

/** Shows the owner what may be a secret. Throws unless he says that it is none. */
export async function askAboutDoubts(hits: readonly SecretHit[]): Promise<void> {
  // With nothing doubtful the owner is not interrupted.
  if (hits.length === 0) return;
  const shown = hits.slice(0, MOST_PASSAGES).map(({ where, passage = '' }) => `${where}:\n${passage}`);
  const left = hits.length - shown.length;
  const isFine = await ownerQuestions.confirm({
    title: 'Is there a password in it?',
    message: 'Whoever gets this can read these lines. Is any of them a password, a PIN or a key?',
    detail: [...shown, ...(left > 0 ? [`and ${countOf(left, 'more line')}`] : [])].join('\n\n'),
    cancelLabel: 'Yes, don’t share it',
    confirmLabel: 'No, share it',
  });
  if (isFine) return;
  throw new ServiceError(
    'BAD_REQUEST',
    'Nothing was shared. Take the password out, save it under Settings > Credentials, and share again.',
  );
}

/** What the owner may say of a package. A field of blanks counts as left out. */
export type PackageDetails = Partial<
  Record<'name' | 'version' | 'description' | 'category' | 'author', string | undefined>
>;

/**
 * Trims before testing, so a name of three spaces gives way to the display name.
 */
export function packageMeta(
  displayName: string,
  details: PackageDetails,
  defaultDescription = '',
): PluginMeta {
  // Blank or absent values add no key below, which leaves category and author out of the manifest
  // instead of empty.
  const [category, author] = [details.category?.trim(), details.author?.trim()];
  return {
    name: slugify(details.name?.trim() || displayName),
    version: details.version?.trim() || '1.0.0',
    displayName,
    description: details.description?.trim() || defaultDescription,
    ...(category && { category }),
    ...(author && { author: { name: author } }),
    createdAt: timestamp(),
    appVersion,
  };
}

/**
 * For an agent called Helper the description defaults to "Shared agent: Helper".
 */
export const entityMeta = ({ type }: Seed, seedName: string, details: PackageDetails = {}): PluginMeta =>
  packageMeta(seedName, details, `Shared ${type}: ${seedName}`);

/** An item as it goes to the organization: without custom tools, and without bytes while it holds a secret. */
export async function buildSharePackage(seed: Seed) {
  const { seedName, ...assembled } = await buildEntityPayload(seed, { excludeCustomTools: true });
  const { payload, leftOut, blocking, doubtful, agentKeys } = await prepareShare(assembled);
  // Null exactly when something blocks. Doubtful hits do not stop the build, so the caller must
  // settle them before it sends the bytes.
  const bytes =
    blocking.length > 0 ? null : await buildPackage({ ...payload, meta: entityMeta(seed, seedName) });
  return { seedName, description: describePackage(payload, leftOut), blocking, doubtful, bytes, agentKeys };
}
