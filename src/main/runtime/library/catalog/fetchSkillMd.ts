/*
 * Fetches one file of a pinned commit over HTTP and turns every outcome into a result value, so
 * callers check `ok` and need no catch. The address is built and checked first; only then does a
 * request go out, under one timer that covers both the headers and the body. The body is counted
 * while it streams in, and fetchErrorMessage later turns a failure's reason into a sentence for
 * the owner.
 */
import { createLogger } from '#main/log/index.ts';
import { rawFilesAddress } from './skillsRepository.ts';

const log = createLogger('skill-catalog');

export const TIMEOUT_MS = 10_000;
export const MAX_BYTES = 512 * 1024;

/** A file of a public repository as it was at one commit. */
export interface PinnedFile {
  repo: string;
  path: string;
  sourceRevision: string;
}

export type FetchFailure = {
  ok: false;
  reason: 'error' | 'not_found' | 'bad_content' | 'too_large' | 'offline';
  detail?: string;
};
export type FetchResult = { ok: true; text: string } | FetchFailure;

const failed = (reason: FetchFailure['reason'], detail?: string): FetchFailure => ({
  ok: false,
  reason,
  ...(detail !== undefined && { detail }),
});

/**
 * Leading slashes of the path are dropped, so '/a/SKILL.md' and 'a/SKILL.md' give the same
 * address.
 */
export const buildRawUrl = ({ repo, path, sourceRevision }: PinnedFile): string =>
  `${rawFilesAddress()}/${repo}/${sourceRevision}/${path.replace(/^\/+/, '')}`;

/** Reads a skill's file from the one host that skills may come from. Never fails and never follows a redirect. */
export async function fetchSkillMd(file: PinnedFile, timeoutMs = TIMEOUT_MS): Promise<FetchResult> {
  const refused = refuse(file);
  if (refused) return refused;
  const controller = new AbortController();
  // An abort surfaces as an ordinary error in the catch below; this flag is what tells a timeout
  // from other failures.
  let timedOut = false;
  const timer = setTimeout(() => {
    timedOut = true;
    controller.abort();
  }, timeoutMs);
  try {
    const response = await fetch(buildRawUrl(file), { redirect: 'error', signal: controller.signal });
    // The await matters: without it a failure while the body streams would skip the catch, and the
    // timer would be cleared before the body had arrived.
    const result = await read(response);
    // Ends the request when it was not read to its end.
    if (!result.ok) controller.abort();
    return result;
  } catch (err) {
    if (timedOut) return failed('offline', 'timed out');
    const message = err instanceof Error ? err.message : String(err);
    log.debug(`skill fetch failed for ${file.path}: ${message}`);
    return failed('offline', message);
  } finally {
    clearTimeout(timer);
  }
}

function refuse(file: PinnedFile): FetchFailure | null {
  // Parsing resolves dots as fetch would: '../main/SKILL.md' turns
  // /some/skills/<commit>/../main/SKILL.md into /some/skills/main/SKILL.md, where the commit is
  // gone, and the check below refuses it.
  const url = URL.parse(buildRawUrl(file));
  if (!url) return failed('error', 'invalid catalog URL');
  // A path with dots in it could lead to another commit or repository.
  if (!url.pathname.includes(`/${file.repo}/${file.sourceRevision}/`)) {
    return failed('error', 'invalid catalog URL');
  }
  // Plain http is accepted for loopback only, which is how the tests reach their own server.
  const isLocal = ['127.0.0.1', '[::1]', 'localhost'].includes(url.hostname);
  return url.protocol === 'https:' || isLocal ? null : failed('error', `host not allowed: ${url.host}`);
}

async function read(response: Response): Promise<FetchResult> {
  if (response.status === 404) return failed('not_found');
  if (!response.ok) return failed('error', `HTTP ${response.status}`);
  if (/text\/html/i.test(response.headers.get('content-type') ?? '')) {
    return failed('bad_content', 'unexpected HTML response');
  }
  // A missing header counts as 0 and an unreadable one as NaN; neither is above the limit, so the
  // count in the loop below decides.
  if (Number(response.headers.get('content-length')) > MAX_BYTES) return failed('too_large');
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.byteLength;
    if (size > MAX_BYTES) return failed('too_large');
    chunks.push(chunk);
  }
  // Decoded in one go, since a letter of several bytes may be split between two chunks.
  return { ok: true, text: Buffer.concat(chunks).toString('utf8') };
}

/**
 * Shows nothing of `detail`, which holds technical wording. With no default case, the compiler
 * points here when a reason is added.
 */
export function fetchErrorMessage({ reason }: FetchFailure): string {
  switch (reason) {
    case 'offline':
      return 'Could not reach the catalog source (offline or timed out). Try again later.';
    case 'not_found':
      return 'This skill is no longer available at its pinned version.';
    case 'too_large':
      return 'This skill file is too large to install.';
    case 'bad_content':
      return 'The catalog source returned unexpected content.';
    case 'error':
      return 'Could not install this skill. Please try again.';
  }
}
