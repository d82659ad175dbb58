/*
 * Checks which set-up questions Home asks, and in what order, for many starting states of a
 * workspace. Each row of the table arranges its state through the helpers, then the test plays the
 * owner: it reads the stack, answers the one open question and reads again until none is left. The
 * steps seen on the way, joined by spaces, must equal the row's expected string. The rows share
 * one workspace id and the `key` variable, which the credential stub reads.
 */
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { credentialVault, type CredentialVault } from '#main/contracts/credentials.ts';
import { provide } from '#main/contracts/service.ts';
import {
  deleteAppSetting,
  getDb,
  knowledgeEntities,
  markSetupStep,
  stagedRecords,
  timestamp,
  upsertSetting,
  writeInstalledMap,
} from '#main/db/index.ts';
import { upsertUserProfile } from '#main/knowledge/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { addOpportunity } from '#main/programs/rfp/proposals/proposals.fixture.ts';
import { addRun, addWorkflow } from '#main/rooms/workspace/activity/activity.fixture.ts';
import { homeRouter } from '#main/router/home.ts';
import { validateDecisionCardActions, type DecisionCard } from '#shared/feed/index.ts';
import { pageTourSettingKey } from '#shared/pageTours.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';

useTestDatabase();
const home = homeRouter.createCaller({});
const workspaceId = 'default';
/**
 * The stub below reads this at the time of the call, so a row can still set it to null after
 * `beforeEach` has run.
 */
let key: string | null;
beforeEach(() => {
  key = 'a key';
  // Only these two methods exist. Code under test that calls another method of the vault fails
  // with a TypeError.
  const vault: Partial<CredentialVault> = { readCredentialRow: () => key, isSignedIn: () => false };
  onTestFinished(provide(credentialVault, vault as CredentialVault));
});

const times = () => ({ createdAt: timestamp(), updatedAt: timestamp() });
/**
 * Start minutes for `addRun`. The rows expect age to matter only for a search that has ended: a
 * completed one from LONG_AGO has no `first_run` card, a running one still has it.
 */
const TODAY = 1400;
const LONG_AGO = -1400;

/**
 * Takes the names as one string split at spaces. Each name serves as id and as canonical name, so
 * it must be unique within a test.
 */
const addFacts = (
  type: 'product' | 'capability',
  status: 'active' | 'candidate',
  names: string,
  affirmedAt?: string,
) =>
  getDb()
    .insert(knowledgeEntities)
    .values(
      names.split(' ').map((id) => ({
        id,
        workspaceId,
        type,
        status,
        canonicalName: id,
        affirmedAt,
        lastSeenAt: timestamp(),
        ...times(),
      })),
    )
    .run();

/**
 * The rows expect `connect_email` to go away only for a connection that is not revoked and has no
 * scopes noted. A revoked one, or one whose scopes cover just the calendar, is still asked about.
 */
const addMail = (revoked: number, oauthScopes: string[] | null = null) =>
  addConnection(
    'mail',
    { transport: 'builtin', integrationId: 'google-workspace' },
    { status: 'connected', revoked, oauthScopes },
  );

/**
 * Writes a map with this pack alone. The lists of created ids stay empty, so the landing playbook
 * is the only link from the pack to a workflow.
 */
function install(packId: string, landingPlaybookId = '') {
  const createdEntityIds = {
    agentIds: [],
    playbookIds: [],
    guidelineIds: [],
    connectionIds: [],
    sourceIds: [],
  };
  writeInstalledMap(workspaceId, {
    [packId]: { packId, installedAt: timestamp(), landingPlaybookId, createdEntityIds },
  });
}

/**
 * The workflow comes first, because both the pack and the run need its id. The run is called
 * `search`, which rows refer to as `runId` and `scopeId`. Rows may undo the flag or the route
 * afterwards.
 */
function searchForBids(status: 'running' | 'completed' | 'failed', startMinute = TODAY) {
  setProgramFlag(workspaceId, 'programs.roomSetupInterview', false);
  markSetupStep(workspaceId, 'hero', 'answered', 'rfp');
  const landingPlaybookId = addWorkflow('scout', 'rfp');
  install('sled-rfp', landingPlaybookId);
  addRun('search', landingPlaybookId, startMinute, { status });
}

/**
 * Ends of the expected sequences. Their order counts, since the test compares the whole string.
 */
const LAST = 'connect_email import_notes tour';
const BIDS = 'role certifications deal_band geography_runway';

// A row holds its name, what to arrange, the steps in the order they first appear, and optionally
// a part of the first card shown.
it.each<[string, () => unknown, string, object?]>([
  ['no model to ask', () => void (key = null), `model_key hero role ${LAST}`],
  ['a new workspace', () => addMail(1), `hero role ${LAST}`],
  [
    'a Google account without its mail',
    () => addMail(0, ['https://www.googleapis.com/auth/calendar']),
    `hero role ${LAST}`,
  ],
  ['work that has begun in a room', () => install('email-triage'), `role ${LAST}`],
  ['set-up skipped', () => home.answerSetupCard({ workspaceId, step: 'hero', outcome: 'skipped' }), ''],
  ['the fast start off', () => upsertSetting(workspaceId, 'onboarding.fastStart', 'false'), ''],
  [
    'steps skipped or settled elsewhere',
    async () => {
      // Each of the four calls settles one step in its own way: the mail account, the role in the
      // profile, the hero mark and the skipped tour. Only `import_notes` remains.
      addMail(0);
      upsertUserProfile({ workspaceId, role: 'Owner' });
      markSetupStep(workspaceId, 'hero', 'answered');
      await home.answerSetupCard({ workspaceId, step: 'tour', outcome: 'skipped' });
    },
    'import_notes',
  ],
  [
    'facts to confirm',
    () => {
      // Eight candidates, of which the card offers six: the last four products, newest first, then
      // the last two capabilities. So `a` and `f` are left out.
      install('email-triage');
      addFacts('capability', 'candidate', 'f g h');
      addFacts('product', 'candidate', 'a b c d e');
    },
    `confirm_facts role ${LAST}`,
    { setup: { candidates: ['e', 'd', 'c', 'b', 'h', 'g'].map((entityId) => ({ entityId })) } },
  ],
  [
    'a search under way',
    () => {
      searchForBids('running', LONG_AGO);
      // Shadows the outer `key`, so the stub still has its model key here.
      const key = { id: 'bid', keyHash: 'bid', keyOriginal: 'bid', collection: 'opportunities' };
      getDb()
        .insert(stagedRecords)
        .values({
          ...key,
          ...times(),
          workspaceId,
          scopeId: 'search',
          scopeKind: 'run',
          fields: { sourceId: 'sam' },
        })
        .run();
      addOpportunity();
    },
    `first_run ${BIDS} ${LAST}`,
    {
      statusChip: 'First search · running',
      setup: { firstRun: { runId: 'search', found: 1, perSource: [{ sourceId: 'sam', staged: 1 }] } },
    },
  ],
  [
    'a search without finds',
    () => searchForBids('completed'),
    `first_run ${BIDS} ${LAST}`,
    { title: 'First search done — nothing matched yet' },
  ],
  ['a search with finds', () => [searchForBids('completed'), addOpportunity()], `${BIDS} ${LAST}`],
  ['a failed search', () => searchForBids('failed'), `${BIDS} ${LAST}`],
  ['an old search', () => searchForBids('completed', LONG_AGO), `${BIDS} ${LAST}`],
  [
    'another route',
    () => [searchForBids('running'), markSetupStep(workspaceId, 'hero', 'answered', 'inbox')],
    `role ${LAST}`,
  ],
  [
    'a room that interviews',
    () => [searchForBids('running'), setProgramFlag(workspaceId, 'programs.roomSetupInterview', true)],
    `role ${LAST}`,
  ],
  ...[undefined, timestamp()].map((affirmedAt): [string, () => void, string] => [
    `an unguided start with ${affirmedAt ? 'a confirmed' : 'an unconfirmed'} product`,
    () => {
      // The search is running, yet no `first_run` is expected once the guided start is off. Only a
      // product with `affirmedAt` brings the `digest` step.
      searchForBids('running');
      setProgramFlag(workspaceId, 'programs.guidedFirstRun', false);
      addFacts('product', 'active', 'Cameras', affirmedAt);
    },
    affirmedAt ? `${BIDS} digest ${LAST}` : `${BIDS} ${LAST}`,
  ]),
])(
  'asks one thing after the other on Home, and nothing in a room, with %s',
  async (_, arrange, steps, oneCard) => {
    // Set before `arrange`, so that a row can overrule it, as the one with the fast start off
    // does.
    upsertSetting(workspaceId, 'onboarding.fastStart', 'true');
    deleteAppSetting(pageTourSettingKey('home'));
    await arrange();
    expect(await home.decisionStack({ workspaceId, surface: 'program' })).toEqual({ cards: [] });

    // A Map keeps a key at its first place when it is set again, but takes the new value.
    // `first_run` thus stays in front while its card is the one from the latest stack.
    const shown = new Map<string, DecisionCard>();
    // Starts with an empty string and not undefined, so the body runs at least once. If an answer
    // did not settle its step, the loop would not end by itself.
    for (let question: string | undefined = ''; question !== undefined;) {
      const stack = await home.decisionStack({ workspaceId });
      const cards = stack.cards.filter(({ kind }) => kind === 'setup');
      expect(cards.flatMap((card) => validateDecisionCardActions(card, () => null))).toEqual([]);
      for (const card of cards) shown.set(card.source.id, card);
      // `first_run` only reports and is never answered, so it may stand beside a question. Apart
      // from it, a stack holds one question at most.
      const questions = cards.map(({ source }) => source.id).filter((step) => step !== 'first_run');
      expect(questions.length).toBeLessThan(2);
      [question] = questions;
      if (question) await home.answerSetupCard({ workspaceId, step: question, outcome: 'answered' });
    }
    expect([...shown.keys()].join(' ')).toBe(steps);
    // A row without cards or without a fourth entry compares with an empty object, which matches
    // anything here.
    expect([...shown.values()][0] ?? {}).toMatchObject(oneCard ?? {});
  },
);
