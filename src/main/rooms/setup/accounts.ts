import { eq } from 'drizzle-orm';
import { getIntegrationId, mcpBridge, serviceCause } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { ServiceError, type NewHold } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';

/** A connection as the setup of a room sees it. */
export type Account = Pick<
  typeof connections.$inferSelect,
  'id' | 'name' | 'status' | 'revoked' | 'config' | 'disabledTools'
>;

function selectAccounts() {
  const { id, name, status, revoked, config, disabledTools } = connections;
  return getDb().select({ id, name, status, revoked, config, disabledTools }).from(connections);
}

export const listAccounts = (): Account[] => selectAccounts().all();

export const findAccount = (id: string): Account | undefined =>
  selectAccounts().where(eq(connections.id, id)).get();

export const isUsable = (account: Account | undefined): account is Account =>
  account?.status === 'connected' && !account.revoked;

/** What work waits for that needs the account; undefined for one that is well, or that is only starting up. */
export function accountCause(connectionId: string): NewHold | undefined {
  const account = findAccount(connectionId);
  // Neither comes back by itself.
  if (!account) return { cause: 'missing', reason: 'The account that it works with was removed.' };
  const { id: causeId, name, status, revoked } = account;
  if (revoked) return { cause: 'missing', reason: `${name} is disconnected.` };
  if (status === 'connected') return serviceCause(causeId, name);
  if (status === 'connecting') return undefined;
  const state = status === 'needs_reauth' ? 'is signed out' : 'does not answer';
  return { cause: 'connection', causeId, reason: `${name} ${state}.` };
}

/** A server from outside the catalog is an integration of its own. */
export const integrationIdOf = ({ id, config }: Pick<Account, 'id' | 'config'>): string =>
  getIntegrationId(config) ?? `custom-${id}`;

interface SetupProbe {
  /** A harmless read that proves access. */
  tool: string;
  /** Each must be offered and enabled. */
  readTools: readonly string[];
  writeTool?: string;
}

/** The integrations whose accounts can be checked. */
export const SETUP_PROBES: ReadonlyMap<string, SetupProbe> = new Map([
  [
    'google-workspace',
    {
      tool: 'gmail_list_labels',
      readTools: ['gmail_search', 'gmail_read', 'gmail_read_thread', 'gmail_list_labels'],
      writeTool: 'gmail_reply_checked',
    },
  ],
  [
    'microsoft-365',
    {
      tool: 'outlook_list_messages',
      readTools: ['outlook_list_messages', 'outlook_search_messages', 'outlook_read_message'],
      writeTool: 'outlook_send_message',
    },
  ],
  [
    'quickbooks',
    {
      tool: 'get_company_info',
      readTools: ['get_company_info', 'search_accounts', 'search_vendors', 'search_purchases'],
      writeTool: 'create_purchase',
    },
  ],
]);

/** Null when the answer holds no company; a company may have no name. */
export function companyIn(
  texts: readonly string[],
): { name: string | null; record: Record<string, unknown> } | null {
  for (const text of texts) {
    let block: unknown;
    try {
      block = JSON.parse(text);
    } catch {
      continue;
    }
    if (!isRecord(block)) continue;
    const record = isRecord(block.CompanyInfo) ? block.CompanyInfo : block;
    const name = [record.CompanyName, record.LegalName]
      .map((value) => (typeof value === 'string' ? value.trim() : ''))
      .find(Boolean);
    if (name || 'CompanyInfo' in block) return { name: name ?? null, record };
  }
  return null;
}

/** Answers the name under which the owner knows the account, or fails with what to do. */
export async function probeAccount(
  account: Account,
  probe: SetupProbe,
  needsWrite: boolean,
): Promise<string> {
  const refusal = (message: string) => new ServiceError('PRECONDITION_FAILED', message);
  const offered = new Set(mcpBridge.getToolsForConnection(account.id).map(({ name }) => name));
  const isEnabled = (tool: string) => offered.has(tool) && !account.disabledTools?.includes(tool);
  const disabled = probe.readTools.find((tool) => !isEnabled(tool));
  if (disabled) throw refusal(`Enable ${disabled} for this connection first.`);

  const unverified = () => refusal(`${account.name} access could not be verified. Reconnect and try again.`);
  let label = account.name;
  if (integrationIdOf(account) === 'quickbooks') {
    const answer = await mcpBridge.callToolDetailed(account.id, probe.tool, { params: {} }).catch(() => null);
    const company =
      answer &&
      !answer.isError &&
      companyIn(answer.content.flatMap((block) => (block.type === 'text' ? block.text : [])));
    if (!company) throw unverified();
    label = company.name ?? label;
  } else if ((await mcpBridge.callToolDetailed(account.id, probe.tool, {})).isError) {
    throw unverified();
  }

  if (needsWrite && !(probe.writeTool && isEnabled(probe.writeTool))) {
    throw refusal(`Enable ${probe.writeTool ?? 'the required write tool'} before this room uses it.`);
  }
  return label;
}
