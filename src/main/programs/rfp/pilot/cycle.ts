/** One pass over one pilot: settles what was sent, reads the mailbox, does what is due, and sends. */
import { timestamp } from '#main/db/index.ts';
import { isLiveConnection, type GmailPilotTransport } from '#main/email/index.ts';
import { createLogger } from '#main/log/index.ts';
import { signInRequired } from '#main/models/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import { admitRfpEmailConversationTurns, driveRfpEmailConversationTurns } from './coordinator/turns.ts';
import { admitDailyScan, finishScan } from './dailySearch.ts';
import { sendWelcomeDigests } from './digests/digests.ts';
import { heldMail } from './inbound/ingest.ts';
import { readPilotMaterials } from './inbound/readMaterials.ts';
import { syncPilot } from './inbound/syncPilot.ts';
import { noteSignedOut } from './notices.ts';
import { followPilotVerifications } from './people/verification.ts';
import {
  findPilot,
  HELD_EMAIL_ERROR,
  isRunning,
  requirePilot,
  updatePilot,
  type Pilot,
} from './pilotRows.ts';
import { flushPilotOutbox, reconcilePilotOutbox } from './sending/pilotOutbox.ts';
import { draftPilotTasks } from './tasks/driveTasks.ts';

const log = createLogger('rfp-email');

const RFP_EMAIL_CONNECTING = 'Connecting to Gmail. Email is read and sent as soon as the connection is up.';
const RFP_EMAIL_CONNECTING_MAX_TRIES = 12;
const MAX_BACK_OFF_MINUTES = 30;

export interface Cycle {
  transport: GmailPilotTransport;
  ignoresBackOff: boolean;
  /** How many cycles each pilot has waited for its connection. */
  connectingTries: Map<string, number>;
  /** Asks for another cycle before the next poll. */
  comeBackSoon: () => void;
  /** Once the application shuts down, no failure is the pilot's. */
  isStopped: () => boolean;
}

export async function runPilot(pilotId: string, cycle: Cycle): Promise<void> {
  const { transport } = cycle;
  await followPilotVerifications(pilotId, transport).catch((err: unknown) =>
    log.warn({ err, pilotId }, 'A verification could not be followed'),
  );
  try {
    sendWelcomeDigests(pilotId);
  } catch (err) {
    log.warn({ err, pilotId }, 'Welcome digest failed');
  }

  const pilot = findPilot(pilotId);
  if (!isRunning(pilot) || (!cycle.ignoresBackOff && (pilot.retryAfter ?? '') > timestamp())) return;
  try {
    if (await waitingForConnection(pilot, cycle)) return;
    await reconcilePilotOutbox(pilotId, transport);
    await syncPilot(pilotId, transport);
    await workAndSend(pilotId, cycle);
    markWell(pilot);
  } catch (err) {
    log.warn({ err, pilotId }, 'An email pilot failed');
    if (!cycle.isStopped()) backOff(pilot, err);
  }
}

/** What was queued leaves also after a failure, which is then thrown. */
async function workAndSend(pilotId: string, cycle: Cycle): Promise<void> {
  const failures: unknown[] = [];
  try {
    await runPilotItems(pilotId, cycle, { withScan: true });
    // For the mail that came, and the runs that ended, meanwhile.
    await syncPilot(pilotId, cycle.transport);
    await runPilotItems(pilotId, cycle, { withScan: false });
  } catch (err) {
    failures.push(err);
  }
  if (cycle.isStopped()) return;
  await flushPilotOutbox(pilotId, cycle.transport).catch((err: unknown) => failures.push(err));
  if (failures.length > 0) throw failures[0];
}

/** Each step reads the pilot afresh: the owner may pause it at any wait. */
async function runPilotItems(
  pilotId: string,
  cycle: Cycle,
  { withScan }: { withScan: boolean },
): Promise<void> {
  const goesOn = () => !cycle.isStopped() && isRunning(findPilot(pilotId));
  if (!goesOn()) return;
  await driveRfpEmailConversationTurns(pilotId);
  await admitRfpEmailConversationTurns(pilotId);
  await readPilotMaterials(pilotId, cycle.transport);
  if (withScan && goesOn()) await admitDailyScan(requirePilot(pilotId));
  if (!goesOn()) return;
  finishScan(requirePilot(pilotId));
  await draftPilotTasks(pilotId);
  if (signInRequired()) noteSignedOut(requirePilot(pilotId));
}

/** After a start a connection counts as connected some time before its tools answer. */
async function waitingForConnection({ id, connectionId }: Pilot, cycle: Cycle): Promise<boolean> {
  if (await cycle.transport.ready(connectionId)) {
    cycle.connectingTries.delete(id);
    return false;
  }
  const tries = (cycle.connectingTries.get(id) ?? 0) + 1;
  if (!isLiveConnection(connectionId) || tries > RFP_EMAIL_CONNECTING_MAX_TRIES) return false;
  cycle.connectingTries.set(id, tries);
  updatePilot(id, { error: RFP_EMAIL_CONNECTING });
  cycle.comeBackSoon();
  return true;
}

function backOff({ id, failures }: Pilot, err: unknown): void {
  // Whoever switched it off has said why.
  if (!isRunning(findPilot(id))) return;
  const minutes = Math.min(2 ** failures, MAX_BACK_OFF_MINUTES);
  const error = messageOf(err) || 'The email pilot needs attention';
  updatePilot(id, { error, failures: failures + 1, retryAfter: timestamp(Date.now() + minutes * 60_000) });
}

/** A problem that this cycle found stays. Held mail, which a failure's text had covered, shows again. */
function markWell(before: Pilot): void {
  const { id } = before;
  const error = findPilot(id)?.error;
  const isOver = error === RFP_EMAIL_CONNECTING || (before.failures > 0 && error === before.error);
  if (isOver) updatePilot(id, { error: heldMail(id).length > 0 ? HELD_EMAIL_ERROR : null });
  if (before.failures > 0 || before.retryAfter) updatePilot(id, { failures: 0, retryAfter: null });
}
