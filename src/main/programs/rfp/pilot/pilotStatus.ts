/** The pilot as its screen shows it. */
import { eq } from 'drizzle-orm';
import {
  agents,
  connections,
  getDb,
  rfpEmailMessages as messages,
  rfpEmailSchemaHealth,
  timestamp,
} from '#main/db/index.ts';
import { pilotSetup } from './clock.ts';
import { listTasks } from './drafts.ts';
import { threadUrl } from './mailLog.ts';
import { codeValidUntil } from './people/challenges.ts';
import { pilotPeople } from './people/colleagues.ts';
import { getPilot, type Pilot } from './pilotRows.ts';
import { listMail } from './sending/mailRows.ts';
import { hasOpenChallenge } from './sending/rules.ts';

export function pilotStatus(workspaceId: string) {
  const db = getDb();
  const { ready, error: schemaError } = rfpEmailSchemaHealth();
  // The pilot is looked up only when its tables are healthy. Otherwise the screen still gets
  // agents and connections, with the schema error, a null pilot and empty lists.
  const pilot = ready ? getPilot(workspaceId) : undefined;
  return {
    agents: db
      .select({ id: agents.id, name: agents.name })
      .from(agents)
      .where(eq(agents.workspaceId, workspaceId))
      .all(),
    connections: db
      .select({ id: connections.id, name: connections.name, status: connections.status })
      .from(connections)
      .all(),
    schemaError,
    pilot: pilot ? shownPilot(pilot) : null,
    tasks: pilot ? listTasks(pilot.id) : [],
    turns: pilot ? turnsOf(pilot) : [],
    deliveries: pilot ? deliveriesOf(pilot) : [],
  };
}

/**
 * Columns are picked by name, so a new column of the pilot's row stays off the screen until it is
 * added here. `config` is passed on whole.
 */
function shownPilot(pilot: Pilot) {
  const { id, config, enabled, verified, lastSync, retryAfter, error, challengeExpires } = pilot;
  // Shown only while the pilot is unverified and a challenge is open. It carries two separate
  // deadlines, one for answering the mail and one for entering the code.
  const verification =
    !verified && challengeExpires && hasOpenChallenge(pilot)
      ? { replyUntil: challengeExpires, codeUntil: timestamp(codeValidUntil(pilot)) }
      : null;
  return {
    id,
    config,
    enabled,
    verified,
    lastSync,
    retryAfter,
    error,
    verification,
    setup: pilotSetup(pilot),
    people: pilotPeople(pilot),
  };
}

/**
 * Received mail in any state, oldest first. The id is the one that retryPilotReply expects for a
 * failed turn.
 */
const turnsOf = (pilot: Pilot) =>
  getDb()
    .select({
      id: messages.id,
      state: messages.state,
      action: messages.actionJson,
      error: messages.coordinatorError,
      runId: messages.coordinatorRunId,
      receivedAt: messages.receivedAt,
      decision: messages.decisionJson,
    })
    .from(messages)
    .where(eq(messages.pilotId, pilot.id))
    .orderBy(messages.receivedAt)
    .all();

/**
 * The answered mail's Message-ID is reduced to a yes or no. enqueueEmail drops an id that is not
 * well formed, so a mail queued with such an id shows as no reply.
 */
const deliveriesOf = (pilot: Pilot) =>
  listMail(pilot.id).map(
    ({
      id,
      kind,
      state,
      subject,
      recipient,
      replyToMessageId,
      error,
      createdAt,
      sendAttempts,
      threadId,
    }) => ({
      id,
      kind,
      state,
      subject,
      recipient,
      isReply: replyToMessageId !== null,
      error,
      createdAt,
      sendAttempts,
      gmailUrl: threadUrl(pilot, threadId),
    }),
  );
