import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { scheduler } from '#main/contracts/scheduler.ts';
import { getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import { GmailStandIn } from '../support/standIns/gmail/gmailStandIn.ts';
import {
  startModelStandIns,
  type ModelRequest,
  type ModelStandIns,
} from '../support/standIns/modelStandIns.ts';
import { connectOffline } from '../support/standIns/offline/connectOffline.ts';
import type { Part } from '../support/standIns/script.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

// One wish, from its sentence on Home to its second Monday, with the answers that a capable model gave. It knew nothing
// but its question: what an answer was drawn from must still stand there, in whatever words.

const WISH =
  "Every Monday, look through last week's mail for customers who asked for a quote and have no answer yet; also send the list to me by mail";
const OWNER = 'owner@example.com';
const DAY_MS = 86_400_000;

interface Recorded {
  /** By which its question is known. */
  at: (request: ModelRequest, text: string) => boolean;
  /** What the model needed to answer like this. */
  needs: readonly (string | RegExp)[];
  says: Part;
}

const call = (name: string, input: object): Part => ({ calls: [{ name, input }] });
const isAgent = ({ tools }: ModelRequest) => tools.includes('summarize_output');

const SUBJECT = 'Customers waiting for a quote';
const LIST = 'Fiona Walsh, Old Mill Hotel: a price for twelve signs on posts, fitted';
const PLAN = [
  'in:inbox newer_than:7d',
  'nobody of ours has answered',
  `to = "${OWNER}"`,
  `subject = "${SUBJECT}"`,
  'When the list is empty, send nothing',
];

/** The first that fits a question is its answer. */
const recorded: Recorded[] = [
  {
    at: ({ tools }) => tools.includes('propose_semantic_plan'),
    needs: [
      WISH,
      // When it runs, and where its result belongs.
      '0 9 * * 1',
      /"feed".*Home/,
      // Whom "me" means, and what reads the mail.
      OWNER,
      'gmail_search',
      // How such a plan is written.
      'single_call_delivery',
      'search_records',
      'rank_records',
      'write_artifact',
      /send_message.*\\"to\\".*\\"subject\\"/,
    ],
    says: call('propose_semantic_plan', {
      requirements: {
        cadence: { kind: 'schedule', cron: '0 9 * * 1', humanLabel: 'Every Monday at 9:00 AM' },
        sources: [{ id: 'mail', label: 'Gmail', kind: 'mcp_tool', toolName: 'gmail_search' }],
        entity: { type: 'quote_request', pluralLabel: 'Unanswered quote requests' },
        window: { kind: 'lookback_days', days: 7 },
        output: { shape: 'records', destination: { kind: 'feed' } },
        constraints: ['Write to no customer.'],
      },
      semanticPlan: {
        archetype: 'single_call_delivery',
        title: 'List unanswered quote requests',
        objective: 'Every Monday, list the customers who wait for a quote, on Home and by mail to you.',
        operations: [
          {
            id: 'find_requests',
            type: 'search_records',
            title: "Look through last week's mail",
            goal: 'Find the mails of the last 7 days in which somebody may ask for a quote or a price.',
            query: 'in:inbox newer_than:7d (quote OR price OR cost)',
            sourceRefs: ['mail'],
          },
          {
            id: 'keep_unanswered',
            type: 'rank_records',
            title: 'Keep the unanswered ones',
            goal: 'Keep only the conversations in which a customer asks us for a quote and nobody of ours has answered since.',
            dependsOn: ['find_requests'],
          },
          {
            id: 'write_list',
            type: 'write_artifact',
            title: 'Write the list',
            goal: 'List each customer with what they want a quote for. When there is none, say so in one sentence.',
            dependsOn: ['keep_unanswered'],
          },
          {
            id: 'mail_list',
            type: 'send_message',
            title: 'Mail the list to you',
            goal: 'Mail the same list to the owner. When the list is empty, send nothing.',
            toolArgs: { to: OWNER, subject: SUBJECT },
            dependsOn: ['write_list'],
          },
        ],
      },
      notes: 'When nobody is waiting, no mail is sent.',
    }),
  },
  {
    at: (request, text) => isAgent(request) && /Sent to owner|was not executed/.test(text),
    needs: ['Home', LIST],
    says: call('summarize_output', {
      result: `One customer is waiting for a quote:\n\n1. **${LIST}**`,
      headline: '1 customer is waiting for a quote',
      teaser: 'Fiona Walsh of the Old Mill Hotel has no answer yet.',
    }),
  },
  {
    at: (request, text) => isAgent(request) && text.includes('Re: Enquiry about parking signs'),
    needs: [...PLAN, /nothingFound.*nothing had to be sent/],
    says: call('summarize_output', {
      result: 'Every customer who asked for a quote last week has an answer.',
      headline: 'Nobody is waiting for a quote',
      teaser: 'Every customer who asked last week has an answer.',
      nothingFound: true,
    }),
  },
  {
    at: (request, text) => isAgent(request) && text.includes('Re: Banner for the open day'),
    needs: [...PLAN, 'twelve signs on posts', 'What would a 10 ft banner cost', 'mcp_gmail_gmail_send'],
    says: call('mcp_gmail_gmail_send', { to: OWNER, subject: SUBJECT, body: `1. ${LIST}` }),
  },
  {
    at: (request, text) => isAgent(request) && !text.includes('tool_result'),
    needs: [...PLAN, 'mcp_gmail_gmail_search'],
    says: {
      calls: ['in:inbox newer_than:7d (quote OR price OR cost)', 'in:sent newer_than:7d'].map((query) => ({
        name: 'mcp_gmail_gmail_search',
        input: { query },
      })),
    },
  },
  { at: (_, text) => text.includes('SemanticPlan'), needs: ['"issues"'], says: '{"issues": []}' },
  {
    at: (_, text) => text.includes('FINAL ARTIFACT'),
    needs: ['"verdict"', WISH],
    says: '{"verdict": "satisfies", "missingSignals": [], "suggestion": ""}',
  },
  { at: (_, text) => text.includes('NO_LEARNING'), needs: [], says: 'NO_LEARNING' },
  { at: (_, text) => text.includes('"rankings"'), needs: [], says: '{"rankings": []}' },
  { at: ({ tools }) => tools.length === 0, needs: [], says: '{"suggestions": [], "facts": []}' },
];

/** Questions that no longer hold what their answers were drawn from. */
const missed: string[] = [];

function answer(request: ModelRequest): Part[] {
  const text = JSON.stringify(request.body);
  const holds = (need: string | RegExp) =>
    typeof need === 'string' ? text.includes(JSON.stringify(need).slice(1, -1)) : need.test(text);
  const found = recorded.find(({ at }) => at(request, text));
  const lacks = found ? found.needs.filter((need) => !holds(need)) : ['an answer'];
  if (found && lacks.length === 0) return [found.says];
  missed.push(`${request.prompt.slice(0, 200)} … lacks ${lacks.join(' | ')}`);
  return [{ fail: 'unscripted' }];
}

const gmail = new GmailStandIn();
let models: ModelStandIns;
let app: TestApp;

beforeAll(async () => {
  models = await startModelStandIns({ answer });
  await gmail.start();
  app = await testApp({ signedIn: true, env: { ...models.env, ...gmail.env, TAVRIN_OFFLINE: '1' } });
  await connectOffline(app.dataDir);
});
afterAll(async () => {
  vi.useRealTimers();
  await app.stop();
  await models.stop();
  gmail.stop();
});

/** Waits for what must come, but not once an answer has lost its ground. */
const until = <Result>(look: () => Result | Promise<Result>) =>
  vi.waitUntil(async () => {
    expect(missed).toEqual([]);
    return look();
  });
const see = (text: string) =>
  until(() => app.page.$eval('body', ({ innerText }, wanted) => innerText.includes(wanted), text));
const press = (name: string) =>
  app.page.locator(`::-p-aria([name=${JSON.stringify(name)}][role="button"])`).click();

/** The clock runs on from a moment before. */
function reach(monday: number): void {
  vi.useFakeTimers({ toFake: ['Date'], now: monday - 1000, shouldAdvanceTime: true });
  scheduler.reload();
}

const scheduledRuns = () =>
  getDb()
    .select()
    .from(workflowRuns)
    .all()
    .filter(({ triggerKind }) => triggerKind === 'schedule');
const ended = (count: number) =>
  until(() => scheduledRuns().filter(({ endTime }) => endTime).length === count);

test(
  'a wish becomes a weekly list, on Home and by mail, and no mail when there is nothing to list',
  { timeout: 240_000 },
  async () => {
    const now = new Date();
    const monday = Date.UTC(
      now.getUTCFullYear(),
      now.getUTCMonth(),
      now.getUTCDate() + (8 - now.getUTCDay()),
      9,
    );
    const ask = (from: string, subject: string, text: string) =>
      gmail.mailbox.receive({ from, subject, text, at: monday - DAY_MS });
    const banner = ask(
      'greg@stonefitness.example',
      'Banner for the open day',
      'What would a 10 ft banner cost?',
    );
    const signs = ask(
      'Fiona Walsh <fiona@oldmillhotel.example>',
      'Enquiry about parking signs',
      'Could you send a price for twelve signs on posts, fitted?',
    );
    gmail.mailbox.ownerWrites({
      to: 'greg@stonefitness.example',
      subject: 'Re: Banner for the open day',
      text: '$180.',
      at: monday - DAY_MS,
      inReplyTo: banner,
    });

    await app.page.locator('[role=radiogroup] ::-p-text(Build)').click();
    await app.page.locator('textarea[aria-label="What should get done?"]').click();
    // A long text that is filled in at once does not reach React.
    await app.page.keyboard.type(WISH);
    await press('Set up');
    await see('Shall I set it up like this?');
    await press('Confirm');
    await see('Tested clean — nothing was sent or changed.');
    await see(LIST);
    await press('Save & schedule');
    await until(() =>
      getDb()
        .select()
        .from(playbooks)
        .all()
        .some(({ trigger }) => trigger?.enabled),
    );
    expect(gmail.mailbox.sent).toEqual([]);

    reach(monday);
    await ended(1);
    expect(gmail.mailbox.sent).toMatchObject([{ to: OWNER, subject: SUBJECT, text: `1. ${LIST}` }]);

    gmail.mailbox.ownerWrites({
      to: 'fiona@oldmillhotel.example',
      subject: 'Re: Enquiry about parking signs',
      text: '$900.',
      at: monday + DAY_MS,
      inReplyTo: signs,
    });
    reach(monday + 7 * DAY_MS);
    await ended(2);
    expect(scheduledRuns()).toMatchObject([
      { status: 'completed', error: null },
      { status: 'completed', error: null },
    ]);
    expect(gmail.mailbox.sent).toHaveLength(1);

    await app.page.locator('nav ::-p-text(Home)').click();
    await see('Nobody is waiting for a quote');
    expect(missed).toEqual([]);
  },
);
