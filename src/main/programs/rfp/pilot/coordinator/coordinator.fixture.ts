/** A pilot that has mailed its digest: real cycle, engine and agents, with Gmail, the web and the models stood in for. */
import { beforeEach, expect, vi } from 'vitest';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import type { Mail } from '#tests/support/standIns/gmail/mailbox.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { answerAboutProposal } from '#tests/support/standIns/offline/proposals.ts';
import { answerAsRfpCoordinator } from '#tests/support/standIns/offline/rfpCoordinator.ts';
import { send } from '#tests/support/standIns/web/site.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { addOpportunity, NOTICE } from '../../proposals/proposals.fixture.ts';
import { provideRfp } from '../../startRfp.ts';
import { createPilotDigest } from '../digests/digests.ts';
import { listTasks } from '../drafts.ts';
import { addRunningPilot, answerPilot, WORKSPACE } from '../pilot.fixture.ts';
import { localTime, updatePilot, type Pilot } from '../pilotRows.ts';
import { runEmailPilotCycle } from '../worker.ts';

export const NOTICE_URL = 'https://bids.example/cameras';

/** RFP-1 closes after RFP-2. */
export function useCoordinator() {
  useTestDatabase();
  const web = useWebStandIn();
  const gmail = useGmail();
  // The first answer that is not null or undefined wins: the test's own, then the offline
  // coordinator, then the offline proposal writer, then "Done.". world is declared further down,
  // which works because this callback runs after useCoordinator has finished building it.
  const { models, restart } = useRoomRuns({
    answer: ({ prompt }) => [
      world.interfere(prompt) ??
        answerAsRfpCoordinator({ prompt }) ??
        answerAboutProposal({ prompt }) ??
        'Done.',
    ],
  });

  const cycle = () => runEmailPilotCycle(WORKSPACE);
  // Runs a whole pilot cycle before each check and tries again while either throws, for up to 40
  // seconds.
  const until = <Found>(check: () => Found) =>
    vi.waitFor(
      async () => {
        await cycle();
        return check();
      },
      { timeout: 40_000, interval: 50 },
    );
  // Throws when nothing matches, which is what lets until keep waiting for a mail.
  function sentMail(isIt: (mail: Mail) => boolean): Mail {
    const mail = gmail.mailbox.sent.find(isIt);
    if (!mail) throw new Error('The pilot has not sent it');
    return mail;
  }
  const tasks = () => listTasks(world.pilot.id);
  const world = {
    web,
    gmail,
    models,
    restart,
    cycle,
    until,
    tasks,
    pilot: undefined as unknown as Pilot,
    digest: undefined as unknown as Mail,
    /** Answers in the place of the offline models, where it answers anything. */
    interfere: (_prompt: string): string | undefined => undefined,
    // The coordinator's prompt is recognised by the start of its JSON context, so this string has
    // to follow the first field that is written there.
    coordinatorCalls: () => models.requests.filter(({ prompt }) => prompt.includes('{"agentName":')),
    // The list must match in full and in order, so an extra task fails it as well.
    tasksReach: (...states: string[]) =>
      until(() => expect(tasks().map(({ state }) => state)).toEqual(states)),
    /** Answers the pilot's newest mail, and gives the first reply to that. */
    async say(text: string, more: Parameters<typeof answerPilot>[2] = {}): Promise<Mail> {
      // The reply is found by its In-Reply-To header, so mail that answers something else is not
      // mistaken for it.
      const { messageId } = answerPilot(gmail, text, more);
      return until(() => sentMail((mail) => mail.header('In-Reply-To') === messageId));
    },
  };

  beforeEach(() => provideRfp());
  beforeEach(async () => {
    // world is shared by the tests of a file, so an answer set by one test must not reach the
    // next.
    world.interfere = () => undefined;
    const pilot = (world.pilot = await addRunningPilot({ companyMaterial: 'Product: RoadEye cameras' }));
    addRoom({ programId: 'rfp' });
    // The day is worked out in the pilot's own time zone, which may differ from the machine's.
    updatePilot(pilot.id, { lastDigestDay: localTime(pilot.config.timezone).day });
    web.serve(NOTICE_URL, send(NOTICE, 'text/plain'));
    const fitting = { url: NOTICE_URL, matchScore: 90 };
    addOpportunity({ ...fitting, refNumber: 1, responseDeadline: '2099-03-03' });
    addOpportunity({ ...fitting, refNumber: 2, responseDeadline: '2098-03-03', title: 'Bridge Sensors' });
    createPilotDigest(pilot.id, 'first');
    await cycle();
    // Takes the first mail in the box for the digest, so the set-up must send nothing before it.
    world.digest = sentMail(() => true);
  });
  return world;
}
