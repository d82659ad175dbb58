import { z } from 'zod';
import {
  approveCredentialHost,
  deleteNamedCredential,
  revokeHostBindings,
  storeNamedCredential,
} from '#main/connections/index.ts';
import { getDb, getSetting, timestamp, upsertSetting } from '#main/db/index.ts';
import { parseAllowedHosts } from '#shared/webHosts.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';

const SETTING_KEY = 'browser.savedSignIns';
const NAME_PREFIX = 'browser-sign-in-';
const PASSWORD = 'password';

const RowSchema = z.object({ site: z.string(), username: z.string(), savedAt: z.string().catch('') });
type SignInRow = z.infer<typeof RowSchema>;

export interface BrowserSignIn {
  /** The name of the credential that holds the password. */
  id: string;
  site: string;
  username: string;
}

/** The message is for the owner, beside the field that it is about. */
export class BrowserSignInError extends Error {
  override readonly name = 'BrowserSignInError';
}

/** Without passwords: those are in the vault. */
function readRows(workspaceId: string): SignInRow[] {
  try {
    const rows: unknown = JSON.parse(getSetting(workspaceId, SETTING_KEY) ?? '[]');
    return Array.isArray(rows) ? rows.flatMap((row) => RowSchema.safeParse(row).data ?? []) : [];
  } catch {
    return [];
  }
}

const writeRows = (workspaceId: string, rows: SignInRow[]): void =>
  upsertSetting(workspaceId, SETTING_KEY, JSON.stringify(rows));

const toSignIn = ({ site, username }: SignInRow): BrowserSignIn => ({
  id: NAME_PREFIX + site,
  site,
  username,
});

export const listBrowserSignIns = (workspaceId: string = DEFAULT_WORKSPACE_ID): BrowserSignIn[] =>
  readRows(workspaceId).map(toSignIn);

/** Keeps a password for one website; agents can have it typed there and nowhere else. */
export function saveBrowserSignIn(
  input: { site: string; username: string; password: string },
  workspaceId: string = DEFAULT_WORKSPACE_ID,
): BrowserSignIn {
  const [site] = parseAllowedHosts(input.site);
  if (!site) throw new BrowserSignInError('Enter the website, for example portal.example.com');
  const username = input.username.trim();
  if (!username) throw new BrowserSignInError('Enter the username or email you sign in with.');

  const row = { site, username, savedAt: timestamp() };
  const signIn = toSignIn(row);
  getDb().transaction(() => {
    storeNamedCredential(workspaceId, signIn.id, PASSWORD, input.password);
    revokeHostBindings(workspaceId, signIn.id);
    approveCredentialHost(workspaceId, signIn.id, site, { source: 'declared' });
    writeRows(workspaceId, [...readRows(workspaceId).filter((other) => other.site !== site), row]);
  });
  return signIn;
}

/** `id` is the name of the credential, or the website alone. */
export function removeBrowserSignIn(id: string, workspaceId: string = DEFAULT_WORKSPACE_ID): { ok: true } {
  const site = id.startsWith(NAME_PREFIX) ? id.slice(NAME_PREFIX.length) : id;
  getDb().transaction(() => {
    deleteNamedCredential(workspaceId, NAME_PREFIX + site);
    writeRows(
      workspaceId,
      readRows(workspaceId).filter((row) => row.site !== site),
    );
  });
  return { ok: true };
}

/** Tells an agent with a browser where it can sign in and how; undefined when nothing is saved. */
export function savedSignInGuidance(workspaceId: string = DEFAULT_WORKSPACE_ID): string | undefined {
  const signIns = listBrowserSignIns(workspaceId);
  if (signIns.length === 0) return undefined;
  const sentences = signIns.map(
    ({ id, site, username }) =>
      `${site}: sign in as ${username}; get the password with use_credential(name "${id}", field "${PASSWORD}") and type the value you are given. Tavrin types it only on ${site}.`,
  );
  return `Saved sign-ins you may use: ${sentences.join(' ')} If the page is not one of these websites, hand off to the person instead.`;
}
