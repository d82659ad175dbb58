/** What the owner does to a pilot: saves it, switches it on, pauses it. */
import { eq } from 'drizzle-orm';
import {
  getDb,
  rfpEmailConversations as conversations,
  rfpEmailPilots as pilots,
  timestamp,
} from '#main/db/index.ts';
import { gmailPilotTransport, isLiveConnection } from '#main/email/index.ts';
import { refusal } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { pilotConfigSchema, type PilotConfigInput } from '#shared/rfp/index.ts';
import { NO_CHALLENGE } from './people/challenges.ts';
import { removeUnfitColleagues } from './people/colleagues.ts';
import { getPilot, requirePilot, updatePilot, type Pilot } from './pilotRows.ts';
import { cancelMail, inState, listMail, moveMail, readdressMail } from './sending/mailRows.ts';
import { CANCELLED, isAgentOfProject, maySendAs, rebindRefusal } from './sending/rules.ts';

const ACCOUNT_CHANGED =
  'The Gmail account changed. Mail sent to the previous account before this change will not be read.';

/**
 * The part of a pilot that a save replaces; verification, switch and cursor are handled apart from
 * it.
 */
type Settings = Pick<Pilot, 'config' | 'agentId' | 'connectionId' | 'account'>;

/** Answers the pilot's id. A new pilot is off and unverified, and so is one whose authority changes. */
export async function configurePilot(
  input: PilotConfigInput,
  transport = gmailPilotTransport,
): Promise<string> {
  const config = pilotConfigSchema.parse(input);
  const { workspaceId, agentId, connectionId, sender } = config;
  if (sender === config.recipient)
    throw refusal(
      `${sender} sends these mails, so they need another address to go to: a colleague's, or a second one of yours`,
    );
  // These two checks need no call to Gmail, so they come before the ones that do.
  if (!isAgentOfProject(config)) throw refusal('Select an agent in this project');
  if (!isLiveConnection(connectionId)) throw refusal('Connect Google Workspace first');

  const profile = await transport.profile(connectionId);
  // Lower case, so that a different spelling of the same address is not taken for a change of
  // account.
  const settings = { config, agentId, connectionId, account: profile.account.toLowerCase() };
  if (!(await maySendAs(settings, sender, transport))) {
    throw refusal(
      `Send from ${settings.account}, or add ${sender} to its Send mail as addresses in Gmail (Settings ▸ Accounts) and save again`,
    );
  }

  // Opened only after the last await, and the known pilot is read inside it, so one that was saved
  // while Gmail was answering is found and changed, not doubled.
  return getDb().transaction((db) => {
    const known = getPilot(workspaceId);
    if (known) {
      changeSettings(known, settings, profile.historyId);
      return known.id;
    }
    const row = { id: generateId(), principalId: generateId(), workspaceId, createdAt: timestamp() };
    // The cursor starts at the mailbox's present history id, so reading begins with what arrives
    // from here on.
    db.insert(pilots)
      .values({ ...row, ...settings, cursor: profile.historyId })
      .run();
    return row.id;
  });
}

function changeSettings(pilot: Pilot, settings: Settings, historyId: string): void {
  const { config } = settings;
  const isSameAccount = pilot.account === settings.account;
  const isSameAuthority =
    isSameAccount &&
    pilot.connectionId === settings.connectionId &&
    pilot.config.recipient === config.recipient;
  // The three comparisons build on each other. If only the agent changes, the authority is still
  // the same but the pilot is not: verification is lost, while waiting mail is paused and not
  // cancelled.
  const isSamePilot = isSameAuthority && pilot.agentId === settings.agentId;
  if (!isSamePilot && hasConversations(pilot.id)) {
    throw refusal(
      'This pilot already has private conversations. Use a separate project for a different recipient, account, or agent.',
    );
  }

  updatePilot(pilot.id, {
    ...settings,
    cursor: (isSameAccount ? pilot.cursor : null) ?? historyId,
    error: isSameAccount ? null : ACCOUNT_CHANGED,
    retryAfter: null,
  });
  // Waiting mail was addressed from the old sender and has to follow the new one.
  if (config.sender !== pilot.config.sender) readdressMail(pilot.id, config.sender);
  // Read again, because pilot still holds the settings from before the update.
  removeUnfitColleagues(requirePilot(pilot.id));
  // A change of, say, the daily hour alone ends here and leaves a verified pilot running. An
  // unverified one goes on, so its open challenge is dropped and has to be asked for again.
  if (isSamePilot && pilot.verified) return;

  updatePilot(pilot.id, {
    enabled: false,
    verified: false,
    grantVersion: pilot.grantVersion + 1,
    ...NO_CHALLENGE,
  });
  for (const mail of waitingMail(pilot.id)) {
    // Paused mail can be taken up when the pilot is switched on again. Verification mail cannot,
    // since the challenge it belongs to has just been cleared.
    if (isSameAuthority && mail.kind !== 'verification') moveMail(mail, { state: 'paused' });
    else cancelMail(mail, CANCELLED.settings);
  }
}

const hasConversations = (pilotId: string): boolean =>
  getDb()
    .select({ id: conversations.id })
    .from(conversations)
    .where(eq(conversations.pilotId, pilotId))
    .get() !== undefined;

const waitingMail = (pilotId: string) => listMail(pilotId, inState('pending', 'paused'));

export function setPilotEnabled(workspaceId: string, enabled: boolean): void {
  const known = getPilot(workspaceId);
  // Only switching on needs a verified recipient; pausing is possible at any time for a pilot that
  // exists.
  if (!known || (enabled && !known.verified)) throw refusal('Verify the recipient first');
  // The version rises on pausing as well as on switching on, so mail must be given the new number
  // below before it counts as pending under this grant.
  const switched = { enabled, grantVersion: known.grantVersion + 1, error: null, retryAfter: null };
  // The state as it will be, so that rebindRefusal judges the mail by the new values and not by
  // the old ones.
  const pilot = { ...known, ...switched };
  getDb().transaction(() => {
    updatePilot(pilot.id, switched);
    // Pending mail too: switching on what is on already must not void it.
    for (const mail of waitingMail(pilot.id)) {
      // On pausing, only verification mail is examined; other mail is simply held, and is judged
      // when the pilot is switched on.
      const reason = enabled || mail.kind === 'verification' ? rebindRefusal(pilot, mail) : null;
      if (reason) cancelMail(mail, reason);
      else if (enabled) moveMail(mail, { state: 'pending', grantVersion: pilot.grantVersion, error: null });
      else moveMail(mail, { state: 'paused' });
    }
  });
}
