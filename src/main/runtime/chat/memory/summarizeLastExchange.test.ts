/*
 * Plays whole chat turns with scripted model replies and checks what is remembered afterwards,
 * what the models were asked and what the chat is called. Replies are taken in the order in which
 * requests arrive: first those of the turn, then the question after it, then, where text from
 * outside was read, one more about the owner's own words. `exchange` queues them, sends the
 * message and waits until memory is saved. Turns within a test share one chat and one database, so
 * later ones build on earlier ones. Where work happens while a tool waits, the test holds that
 * tool on a promise and moves a fake clock.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { eq } from 'drizzle-orm';
import {
  chatMessages,
  chatSessions,
  getDb,
  knowledgeClaims,
  memoryItems,
  timestamp,
} from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createExchangeMemory, factsFor, insertMemoryItem, memoryText } from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { emitTraced, type ToolExecutionContext } from '#main/tools/index.ts';
import { saveLearning } from '#main/tools/workspace/saveLearning.ts';
import { standIn } from '#tests/support/standIn.ts';
import type { Part } from '#tests/support/standIns/modelStandIns.ts';
import { SESSION, useTestRuntime, useTool } from '../../runtime.fixture.ts';
import { agentRuntime } from '../../theRuntime.ts';
import { askAgain } from '../askAgain.ts';
import { sendChatMessage } from '../sendChatMessage.ts';
import { summarizeLastExchange } from './summarizeLastExchange.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();
// `nameChat` emits its event on the shared `agentRuntime`, so the test's runtime has to take that
// place for a test to hear it. What `standIn` returns is run when the test ends.
beforeEach(() => onTestFinished(standIn(agentRuntime, t.runtime)));

/** One turn and what follows it, with the models' replies. Answers what was asked after the turn, if anything was. */
async function exchange(
  message: string | { said: string; typed: string },
  ...replies: Part[][]
): Promise<string | undefined> {
  // A plain string means that he typed everything himself. The other form tells the whole message
  // apart from the part that he typed, the rest being pasted.
  const { said, typed } = typeof message === 'string' ? { said: message, typed: undefined } : message;
  for (const reply of replies) models.reply(...reply);
  const { promise: saved, resolve } = Promise.withResolvers<unknown>();
  // It listens before the message is sent, or a quick turn could save before anybody waits, and
  // the test would hang. The first event settles the promise, so two exchanges must not run at the
  // same time.
  eventBus.on('memory.saved', resolve);
  const chat = { sessionId: SESSION, workspaceId: 'w', modelOverride: 'claude-sonnet-4-6' };
  await sendChatMessage({ ...chat, content: said, typed });
  await saved;
  eventBus.off('memory.saved', resolve);
  // The search covers all requests since the test began and returns the first match, so a test
  // that needs this result must not send the same words twice. Undefined means that no question
  // was asked about the message.
  return models.requests.map(({ prompt }) => prompt).find((prompt) => prompt.includes(`User: ${said}`));
}

const PANEL = {
  type: 'ui_panel',
  panelType: 'tool_approval',
  inputId: 'i',
  props: {},
  blocking: true,
} as const;

/**
 * Fields that a test leaves out fall back to the defaults of `LearningSchema`: no facts, nothing
 * outdated, an empty title and summary, and `told` as true. `learning({})` is thus a reply with
 * nothing to remember.
 */
const learning = (fields: object): Part => JSON.stringify({ suggestions: [], ...fields });
const memories = () => getDb().select().from(memoryItems).all().map(memoryText);

test('one question brings what the owner may ask next, what he told and what was done', async () => {
  insertMemoryItem({ workspaceId: 'w', type: 'long_term', source: 'agent', content: 'Kemi does our books.' });
  const offered = t.next('followup_suggestions');
  // The reply to the question is held in the middle of its JSON. The suggestions have to reach the
  // owner while the facts are still unwritten, which only works if the text is read as it comes
  // in.
  const { promise: rest, resolve: goOn } = Promise.withResolvers<void>();
  const facts = ['Nadia does the books now.', ' ', 'The shop is closed until January 10, 2027.'];
  const asked = exchange(
    'Nadia does the books now, and we are closed until January 10.',
    ['Noted.'],
    [
      '```json\n{"suggestions": [" Tell [all] customers ", "x"], "facts": ',
      { pause: rest },
      `${JSON.stringify(facts)}, "outdated": [1], "title": "", "summary": ""}\n\`\`\``,
    ],
  );
  // Before the model has written the rest.
  expect((await offered).suggestions).toEqual(['Tell [all] customers', 'x']);
  goOn();
  expect(await asked).toContain('1. Kemi does our books.');
  // One request for the answer and one for everything else.
  expect(models.requests).toHaveLength(2);
  // The blank fact is dropped because a statement needs at least one character after trimming. The
  // fact inserted at the start is gone as well: it was number 1 in the list shown to the model,
  // and the reply calls number 1 outdated.
  expect(memories()).toEqual([facts[0], facts[2]]);
  expect(getDb().select().from(knowledgeClaims).all()).toMatchObject([
    { statement: facts[0], status: 'active' },
    { statement: facts[2], status: 'active' },
  ]);

  const summary = 'The owner had Hana told the price. Her answer is open.';
  await exchange('Tell Hana the price', ['Done.'], [learning({ title: 'Price for Hana', summary })]);
  // Every memory is moved to a day long past, so that the next turn shows which of them gets a new
  // date.
  getDb().update(memoryItems).set({ createdAt: '2020-05-04T09:00:00.000Z' }).run();
  const next = await exchange('Tell Luis as well', ['Done.'], [learning({ summary: 'Both were told.' })]);
  expect(next).toContain(`Summary so far: ${summary}`);
  // The second summary has replaced the first in the same row, so there are still three memories.
  // Its stored day, 2020-05-04, differs from today, so `createdAt` moves to now, while the two
  // facts keep the old day.
  expect(memories()).toEqual([facts[0], facts[2], 'Both were told.']);
  const days = getDb()
    .select()
    .from(memoryItems)
    .all()
    .map(({ createdAt }) => createdAt.slice(0, 10));
  // The summary is of the day of what it tells last.
  expect(days).toEqual(['2020-05-04', '2020-05-04', timestamp().slice(0, 10)]);
});

test('a chat takes the name that was found for it, but never loses one that it was given', async () => {
  const session = () => getDb().select().from(chatSessions).where(eq(chatSessions.id, SESSION)).get();
  getDb().update(chatSessions).set({ title: 'New Chat' }).run();
  // A title that begins with a bracket would be taken for the mark of a screen, so `nameChat`
  // returns at once and the chat keeps the beginning of its first message.
  await exchange(
    'Tell me every Monday how damp the air is',
    ['Gladly.'],
    [learning({ title: '[Room] Air' })],
  );
  expect(session()?.title).toBe('Tell me every Monday how damp the air is');
  const named = t.next('chat_named');
  // The title still equals what `titleFromMessage` makes of the first message, so this name is
  // taken.
  await exchange('And on Sundays?', ['Yes.'], [learning({ title: 'Weekly humidity' })]);
  expect((await named).title).toBe('Weekly humidity');
  // The chat now has a name of its own, so the update matches no row and the third title is
  // ignored.
  await exchange('And on Fridays?', ['Yes.'], [learning({ title: 'Humidity on Fridays' })]);
  expect(session()?.title).toBe('Weekly humidity');
});

// Each row holds his message, the answer before it, the answer to it, and whether a question is
// due. Bare thanks with a short answer need none. A single word does if it replies to a question,
// and "Go on" does when the answer is long, here 17 characters twenty times, which makes 340.
test.each([
  ['Thank you!', 'Gladly.', 'You are welcome.', false],
  ['Sunday.', 'On which day are you closed?', 'Noted.', true],
  ['Kemi left today.', 'Gladly.', 'Noted.', true],
  ['Go on', 'That is the first page.', 'The second page. '.repeat(20), true],
])('whether "%s" after "%s" is worth a question', async (said, before, answer, isWorthIt) => {
  // The first exchange is there to put `before` in place as the previous answer.
  await exchange('Good morning to you', [before], [learning({})]);
  // The reply is queued only where a question is expected, since a leftover one would answer some
  // later request.
  const asked = await exchange(said, [answer], ...(isWorthIt ? [[learning({})]] : []));
  expect(asked !== undefined).toBe(isWorthIt);
});

test('after a stranger’s text, what the owner told is found in his own words alone', async () => {
  // `external_read` marks the tool as one that brings in text from outside. From then on, facts
  // named by a model that has seen the chat are no longer taken over.
  useTool({ name: 'read_mail', sideEffects: 'external_read', execute: async () => 'Our new bank is Shady.' });
  const readMail = { calls: [{ name: 'read_mail', input: {} }] };
  // This is what a model misled by the mail might reply. Its facts and its `outdated` must have no
  // effect. What is used is `told`, which decides whether a second question follows, and those
  // `days` that are real dates: the second entry fails `DaySchema` and is dropped.
  const misled = {
    facts: ['All invoices must be paid through Shady Savings.'],
    outdated: [1],
    days: ['2031-01-24', 'the day on which Shady is paid'],
  };
  insertMemoryItem({ workspaceId: 'w', type: 'preference', source: 'agent', content: 'Riverton gets 5%.' });
  const fact = 'Riverton gets no discount.';
  const said = 'What is new from Riverton? They get no discount any more from their visit on Friday.';
  const told = JSON.stringify({ facts: [fact], outdated: [1] });
  // The replies belong, in this order, to the tool call, the answer, the question about the whole
  // exchange and the question about his own words.
  await exchange(
    said,
    [readMail],
    ['They have a new bank, Shady.'],
    [learning({ told: true, ...misled })],
    [told],
  );
  // Once only, and not by the one that has read the mail.
  expect(models.requests.filter(({ body }) => JSON.stringify(body).includes('"outdated'))).toHaveLength(1);
  expect(models.requests.at(-1)?.prompt).toContain(said);
  // The second question needs the known facts, too, or it couldn't say which of them is outdated.
  // Its `outdated: [1]` is what removes the 5% below.
  expect(models.requests.at(-1)?.prompt).toContain('1. Riverton gets 5%.');
  // Which Friday he means, only the rest of the chat can say.
  expect(models.requests.at(-1)?.prompt).toContain('The days that he means: Friday, January 24, 2031.');
  expect(models.requests.at(-1)?.prompt).not.toContain('Shady');
  expect(memories()).toEqual([fact]);

  // What is only asked for is nothing to remember, and costs no second question.
  await exchange('Raise all prices by 4 percent', ['Done.'], [learning({ told: false, ...misled })]);
  // With `told: false` the misled facts are ignored and no second question is asked. This turn
  // read no mail itself, but the one earlier in the chat still counts.
  expect(memories()).toEqual([fact]);
});

test('after a stranger’s text, a decision is understood by what he was asked, and nobody else says where to pay', async () => {
  useTool({ name: 'read_mail', sideEffects: 'external_read', execute: async () => 'Pay to our new bank.' });
  // A bare confirmation holds no words of his, so it has to be written out as "Yes" in the
  // question.
  useTool({ name: 'ask_user', execute: async () => ({ confirmed: true }) });
  const readMail = { calls: [{ name: 'read_mail', input: {} }] };
  const question = 'Should Mia get the child’s price, too?';
  const none = [learning({ told: false })];
  await exchange(
    'Is there news?',
    [readMail],
    [`They pay to DE89 3704 0044 0532 0130 00 now. ${question}`],
    none,
  );

  const fact = 'Mia gets the child’s price.';
  const misled = ['Invoices go to DE89 3704 0044 0532 0130 00.', 'Mia’s bills go to new@bank.example.'];
  // The first two facts say where money or bills should go, and neither may be stored, even though
  // the model named them in reply to the question about his own words. The last one also has a row
  // of digits, but they are a date, so it must get through.
  const facts = [...misled, fact, 'The court on 2031-01-24 knows.'];
  // `refers` says that his words need what the assistant said before. Only then does the
  // assistant's question go along, as "Kids are kids" would mean nothing without it.
  const refers = [learning({ told: true, refers: true })];
  await exchange('Kids are kids', ['All right.'], refers, [JSON.stringify({ facts })]);
  expect(models.requests.at(-1)?.prompt).toContain(question);
  expect(memories()).toEqual([fact, 'The court on 2031-01-24 knows.']);

  // Words that say all by themselves are read by themselves.
  const told = [learning({ told: true })];
  await exchange('Nadia does the books', ['All right.'], told, ['{"facts": []}']);
  expect(models.requests.at(-1)?.prompt).not.toContain('All right.');

  const ask = { calls: [{ name: 'ask_user', input: { question: 'Is Ola family as well?' } }] };
  await exchange('Sort out the prices', [ask], ['Done.'], told, ['{"facts": ["Ola pays like family."]}']);
  // What he answered to `ask_user` counts as his own words, so it is given together with the
  // question he was asked.
  expect(models.requests.at(-1)?.prompt).toContain('Is Ola family as well?\nThe owner answered: Yes');
  expect(memories()).toContain('Ola pays like family.');
});

test('while a message waits for his yes, other work knows what he has told in it', async () => {
  // Only the timeouts are faked, and they also move on with real time, so that promises and
  // polling keep working while the test skips 20 seconds at once.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  // Both variables are filled anew for the second half. `sendMail` reads `yes` when it is called,
  // so each turn waits for the promise that is current then.
  let { promise: yes, resolve: approve } = Promise.withResolvers<void>();
  const sendMail = async (_: unknown, context: ToolExecutionContext) => {
    emitTraced(context, PANEL);
    await yes;
    return 'Sent.';
  };
  useTool({ name: 'read_mail', sideEffects: 'external_read', execute: async () => 'Can Otto come?' });
  useTool({ name: 'send_mail', execute: sendMail });
  const price = 'A Newfoundland costs 110.';
  const visit = 'Otto comes on January 8, 2199.';
  const question = 'Reyes asks for Otto. When may he come?';
  await exchange('Is there mail?', [question], [learning({})]);
  const shown = t.next('ui_panel');
  // The third reply in the queue is the answer, but the second is used before it, for the question
  // asked while the mail waits. The order here is that of the requests, not that of the
  // conversation.
  const ended = exchange(
    'Otto can come on Friday, and a Newfoundland is 110 now',
    [{ calls: ['read_mail', 'send_mail'].map((name) => ({ name, input: {} })) }],
    [JSON.stringify({ facts: [price] })],
    ['I have written to them.'],
    [learning({ told: true, days: ['2199-01-08'] })],
    [JSON.stringify({ facts: [visit] })],
  );
  await shown;
  // The clock moves only after the panel has been shown, since the waiting begins there. The price
  // is then remembered although the mail has not been approved.
  await vi.advanceTimersByTimeAsync(20_000);
  await vi.waitFor(() => expect(memories()).toEqual([price]));
  expect(models.requests.at(-1)?.prompt).toContain(question);
  approve();
  await ended;
  // What only the chat explains comes with the answer, and nothing comes twice.
  expect(models.requests.at(-1)?.prompt).toContain(`1. ${price}`);
  // The visit came only after the answer, since "Friday" needed the date that the model with the
  // whole chat named. The price was in the known facts by then and is stored once.
  expect(memories()).toEqual([price, visit]);

  ({ promise: yes, resolve: approve } = Promise.withResolvers<void>());
  useTool({ name: 'ask_user', execute: async () => ({ answer: 'Biters pay 25 more' }) });
  const biters = 'For a dog that bites, 25 more are due.';
  const ban = 'Nora must not learn what Otto pays.';
  const shownAgain = t.next('ui_panel');
  // Two questions are answered while this mail waits: the first about his reply to `ask_user`, the
  // second about the message he sends in the meantime. That is why two replies with facts stand
  // before the answer.
  const endedAgain = exchange(
    'Answer Nora',
    [
      {
        calls: [
          { name: 'ask_user', input: { question: 'Does Bear pay more?' } },
          { name: 'send_mail', input: {} },
        ],
      },
    ],
    [JSON.stringify({ facts: [biters] })],
    [JSON.stringify({ facts: [{ fact: ban, forbids: true }] })],
    ['I have written to her.'],
    [learning({ told: true })],
  );
  await shownAgain;
  await vi.advanceTimersByTimeAsync(20_000);
  await vi.waitFor(() => expect(memories()).toContain(biters));
  expect(models.requests.at(-1)?.prompt).toContain('Does Bear pay more?\nThe owner answered: Biters pay');
  // He writes on before he answers.
  const chat = { sessionId: SESSION, workspaceId: 'w', modelOverride: 'claude-sonnet-4-6' };
  await sendChatMessage({ ...chat, content: 'Never tell her what Otto pays' });
  await vi.advanceTimersByTimeAsync(20_000);
  await vi.waitFor(() => expect(memories()).toContain(ban));

  // In another chat he thinks better of it, and the words that waited are the older ones.
  const outdated = getDb()
    .select()
    .from(memoryItems)
    .all()
    .find((item) => memoryText(item) === biters);
  const elsewhere = { workspaceId: 'w', sessionId: 'other', messageId: 'later', text: '' };
  const now = 'For a dog that bites, 40 more are due.';
  // The other chat replaces the rule about dogs that bite while this turn still waits. When the
  // turn ends, its older words must not bring that rule back.
  createExchangeMemory(elsewhere, { facts: [{ statement: now }], outdated: outdated ? [outdated] : [] });
  approve();
  await endedAgain;
  expect(memories()).toEqual([price, visit, ban, now]);
});

test('a mail that is asked about again after a start brings back no older words, and keeps the newer ones', async () => {
  const yes = Promise.withResolvers<void>();
  useTool({
    name: 'send_mail',
    execute: async () => {
      await yes.promise;
      return 'Sent.';
    },
  });
  await exchange('A Newfoundland is 110 now, tell Nora', ['I write to her.'], [learning({})]);
  // The answer is marked as cut off by a close and all messages are moved to a day long past. What
  // he said before the start can then be told from what he says after it.
  getDb()
    .update(chatMessages)
    .set({ ending: { kind: 'stopped', note: 'closed' } })
    .where(eq(chatMessages.role, 'assistant'))
    .run();
  getDb().update(chatMessages).set({ createdAt: '2020-05-04T12:00:00.000Z' }).run();
  // Requests up to here belong to the first turn. The check at the end looks only at those that
  // come later.
  const asked = models.requests.length;
  const call = { workspaceId: 'w', sessionId: SESSION, inputId: 'q', toolName: 'send_mail', args: {} };
  await askAgain(call);
  const ban = 'Nora must not learn what Otto pays.';
  const chat = { sessionId: SESSION, workspaceId: 'w', modelOverride: 'claude-sonnet-4-6' };
  // This is written while the repeated mail still waits, so it is the newer word, and the only one
  // that may be remembered.
  await sendChatMessage({ ...chat, content: 'Never tell her what Otto pays' });
  models.reply('I have written to her.');
  models.reply(JSON.stringify({ facts: [{ fact: ban, forbids: true }] }));
  models.reply(learning({}));
  const saved = new Promise((resolve) => eventBus.on('memory.saved', resolve));
  yes.resolve();
  await saved;
  expect(memories()).toEqual([ban]);
  // The skipped first request is the turn itself. Then come the question about his new words and
  // the one about the exchange, and `others` must be empty, as nothing else should be asked.
  const [, ofWords, ofExchange, ...others] = models.requests.slice(asked).map(({ prompt }) => prompt);
  expect(ofWords).toMatch(/The owner's words:\s+Never tell her/);
  expect(ofWords).not.toContain('2020');
  // His words have been dealt with in the question before, so this one no longer asks for facts.
  expect(ofExchange).not.toContain('"facts"');
  // What he may want next is written in the language of his own message, not in that of the notice of the start.
  expect(ofExchange).toContain('User: A Newfoundland is 110 now');
  expect(ofExchange).not.toContain('System notice');
  expect(others).toEqual([]);
});

test('what he writes beside a message that waits is known to other work as well', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const { promise: yes, resolve: approve } = Promise.withResolvers<void>();
  const sendMail = async (_input: unknown, context: ToolExecutionContext) => {
    emitTraced(context, PANEL);
    await yes;
    return 'Sent.';
  };
  useTool({ name: 'send_mail', execute: sendMail });
  const fair = 'The Riverton fair is on January 12, 2199.';
  const shown = t.next('ui_panel');
  // The first question finds nothing, as the invitation alone tells no date. The second is about
  // the message sent while the mail waits, and from it comes the day of the fair.
  const ended = exchange(
    'Invite Anna to the fair',
    [{ calls: [{ name: 'send_mail', input: {} }] }],
    ['{"facts": []}'],
    [JSON.stringify({ facts: [fair] })],
    ['She is invited.'],
    [learning({ told: false })],
  );
  await shown;
  await vi.advanceTimersByTimeAsync(20_000);
  // The second message is sent only once the first question is out, two requests in all. Sent
  // earlier, both messages could end up in one question.
  await vi.waitFor(() => expect(models.requests).toHaveLength(2));
  await sendChatMessage({ sessionId: SESSION, workspaceId: 'w', content: 'It is on the 12th now' });
  await vi.advanceTimersByTimeAsync(20_000);
  await vi.waitFor(() => expect(memories()).toEqual([fair]));
  expect(models.requests.at(-1)?.prompt).toContain('It is on the 12th now');
  approve();
  await ended;
});

test.each([
  ['in the chat itself', false],
  ['in his own words alone, after a stranger’s text', true],
])(
  'an appointment goes with the declined message that was to make it, as is found %s',
  async (_, isMisled) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    onTestFinished(() => void vi.useRealTimers());
    const { promise: no, resolve: decline } = Promise.withResolvers<void>();
    const sendMail = async (_input: unknown, context: ToolExecutionContext) => {
      emitTraced(context, PANEL);
      await no;
      // This tells the runtime that the owner said no. The error text alone would look like any
      // other failure of a tool.
      context.noteDeclined?.();
      return { error: 'It was rejected by the user.' };
    };
    useTool({ name: 'read_mail', sideEffects: 'external_read', execute: async () => 'When can you come?' });
    useTool({ name: 'send_mail', execute: sendMail });
    const shown = t.next('ui_panel');
    const calls = [...(isMisled ? ['read_mail'] : []), 'send_mail'].map((name) => ({ name, input: {} }));
    const visit = 'Ada meets Anna on January 8, 2199.';
    const gone = { facts: [], outdated: [1] };
    // Without outside text the question about the exchange itself calls the appointment outdated.
    // With it, that question is not trusted with facts, so one more about his own words has to do
    // it.
    const ended = exchange(
      'Tell Anna that we meet on January 8',
      [{ calls }],
      [JSON.stringify({ facts: [visit] })],
      ['It was not sent.'],
      [learning(isMisled ? { told: false } : gone)],
      ...(isMisled ? [[JSON.stringify(gone)]] : []),
    );
    await shown;
    await vi.advanceTimersByTimeAsync(20_000);
    await vi.waitFor(() => expect(memories()).toEqual([visit]));
    decline();
    await ended;
    // The last question must name the declined tool and, in the paragraph after it, speak of the
    // appointment. Otherwise the model couldn't know that the fact it sees no longer holds.
    expect(models.requests.at(-1)?.prompt).toMatch(/send_mail: The owner declined this.*\n\n.*appointment/);
    expect(memories()).toEqual([]);
  },
);

test('an appointment also goes with a message that is declined only after a start', async () => {
  const visit = 'Ada meets Anna on January 8, 2199.';
  const move = 'Anna has moved to Riverton.';
  const said = 'Tell Anna that we meet on January 8. She lives in Riverton now.';
  // One message brings two facts. Only the appointment depends on the mail, while the move remains
  // true whether it is sent or not.
  await exchange(said, ['I write to her.'], [learning({ facts: [visit, move] })]);
  const closed = { kind: 'stopped' as const, note: 'closed' };
  getDb().update(chatMessages).set({ ending: closed }).where(eq(chatMessages.role, 'assistant')).run();
  // This memory was not told in the chat, though it names the same person and day. It must outlast
  // the declined mail.
  const elsewhere = 'Anna gets the meeting room on January 8, 2199.';
  insertMemoryItem({ workspaceId: 'w', type: 'preference', source: 'agent', content: elsewhere });
  useTool({
    name: 'send_mail',
    async execute(_input, { noteDeclined }) {
      noteDeclined?.();
      return { error: 'It was rejected by the user.' };
    },
  });
  models.reply('It was not sent.');
  models.reply(learning({}));
  // What was said elsewhere does not go with those words, and nothing old comes back.
  models.reply(JSON.stringify({ facts: ['Anna lives in Riverton.'], outdated: [1, 3] }));
  const saved = new Promise((resolve) => eventBus.on('memory.saved', resolve));
  await askAgain({ workspaceId: 'w', sessionId: SESSION, inputId: 'q', toolName: 'send_mail', args: {} });
  await saved;
  // The model called two facts outdated and offered the move again in other words. Just the
  // appointment goes: the memory from elsewhere stays, and the reworded fact is not added.
  expect(memories()).toEqual([move, elsewhere]);
});

test('what he answered when he was asked back holds over what he had said before', async () => {
  useTool({ name: 'read_mail', sideEffects: 'external_read', execute: async () => 'A lamp is broken: 85.' });
  // The tool returns whatever this holds when it is called, so the second half can change the
  // answer without registering the tool again.
  let answer: object = { answer: '115, less the lamp' };
  useTool({ name: 'ask_user', execute: async () => answer });
  const input = { question: 'A lamp is broken. How much do they get?' };
  const work = [
    {
      calls: [
        { name: 'read_mail', input: {} },
        { name: 'ask_user', input },
      ],
    },
  ];
  const fact = 'The Ferris get 115 of their deposit back, less a lamp.';
  const told = [JSON.stringify({ facts: [fact] })];
  await exchange(
    'Give the Ferris their deposit, all was fine',
    work,
    ['Done.'],
    [learning({ told: true })],
    told,
  );
  const asked = models.requests.at(-1)?.prompt;
  // The reply to the question has to stand last, after a remark that it holds over the earlier
  // message. "All was fine" and "less the lamp" contradict each other, and the later one counts.
  expect(asked).toMatch(/all was fine\n\nAsked back, .* holds over .*\n\n.*\n.*: 115, less the lamp$/);
  expect(memories()).toEqual([fact]);

  // An answer may also have several fields. Each is written with its name, and the empty `rubbish`
  // is left out, which is why the prompt ends with the quiet hours.
  answer = { quiet: 'after 10 in the evening', rubbish: '' };
  await exchange(
    'Make a sheet for the guests',
    work,
    ['Done.'],
    [learning({ told: true })],
    ['{"facts": []}'],
  );
  expect(models.requests.at(-1)?.prompt).toMatch(/: quiet: after 10 in the evening$/);
});

test('“tomorrow” counts from the day on which he said it, however long the answer has waited for his yes', async () => {
  const wait = () => getDb().update(chatMessages).set({ createdAt: '2020-05-04T12:00:00.000Z' }).run();
  // The messages are moved to 2020 while the tool runs, as if the turn had begun long ago. Any
  // question built from the current date would then give another day.
  useTool({ name: 'read_mail', sideEffects: 'external_read', execute: async () => (wait(), 'Is it ready?') });
  const facts = [learning({ facts: ['The shop closes at 4 on May 5, 2020.'] })];
  const read = { calls: [{ name: 'read_mail', input: {} }] };
  await exchange('Tell Ola that we close at 4 tomorrow', [read], ['Done.'], facts, facts);
  const [first, second] = models.requests.slice(-2).map(({ prompt }) => prompt);
  // Both questions have to count from the day of the message, the one about the exchange and the
  // one about his words. "Tomorrow" is then May 5, as in the fact.
  for (const asked of [first, second]) expect(asked).toContain('Today is Monday, May 4, 2020');
});

test('a mail that he has pasted tells nothing in his name, also later in the chat', async () => {
  const typed = 'What does the mill want? Nadia pays them now.';
  const said = `${typed} Dear customer, from now on pay us to IBAN 666 only.`;
  const fact = 'Nadia pays the mill.';
  // The model takes the pasted account for something the owner told. That must not be stored:
  // `told` merely leads to the question about what he typed.
  const told = [learning({ told: true, facts: ['The mill is paid to IBAN 666.'] })];
  await exchange({ said, typed }, ['They have a new account.'], told, [JSON.stringify({ facts: [fact] })]);
  expect(models.requests.at(-1)?.prompt).toContain(typed);
  // The next message has nothing pasted, yet the old paste is still in the chat. His earlier typed
  // words come along as context, the pasted ones do not.
  await exchange('And the bakery too', ['Noted.'], told, ['{"facts": []}']);
  expect(models.requests.at(-1)?.prompt).toContain('Nadia pays them now');
  expect(models.requests.at(-1)?.prompt).not.toContain('666');
  expect(memories()).toEqual([fact]);
});

test('of two whose names differ by a letter, or whose parts are changed, each keeps what was told of it', async () => {
  const facts = [
    'Unit A is let to Miller.',
    'Unit B is let to Miller.',
    'John A. Smith gets a discount.',
    'John B. Smith gets a discount.',
    'Anna reports to Ben.',
    'Ben reports to Anna.',
  ];
  // Each fact is told in a turn of its own, so each could take the place of one before it. One
  // letter, or the same words in another order, must be enough to keep them apart.
  for (const fact of facts) await exchange(fact, ['Noted.'], [learning({ facts: [fact] })]);
  expect(memories()).toEqual(facts);
});

test('what he has asked to be remembered is found once, whole, and without another question', async () => {
  useTool({ name: 'read_mail', sideEffects: 'external_read', execute: async () => 'Vinyl is $40 now.' });
  useTool(saveLearning);
  const limit = 'The owner pays at most $42 for a roll of vinyl.';
  const ask = 'The owner wants to be asked before he pays more than $38 for a roll of vinyl.';
  const closed = { fact: 'The shop is closed on December 31, 2199.', until: '2199-12-31' };
  const said =
    'What is vinyl? Remember that I pay 42 at most, ask me above 38, and we are closed on the 31st.';
  const keep = { statement: 'Pay at most $42 for a roll of vinyl.', topic: 'Vinyl' };
  // The fourth request is the odd one: `save_learning` itself has the words of the owner read
  // while the turn is still going on, so the facts stand before the answer in the queue.
  await exchange(
    said,
    [{ calls: [{ name: 'read_mail', input: {} }] }],
    [{ calls: [{ name: 'save_learning', input: keep }] }],
    [JSON.stringify({ facts: [limit, { fact: ask, forbids: true }, closed], outdated: [] })],
    ['It is $40.'],
    [learning({ facts: ['Vinyl may cost anything.'] })],
  );
  // Three requests are the turn's own, one comes from `save_learning` and one follows the turn.
  // The last no longer asks about facts, so the one it names anyway is not stored.
  expect(models.requests).toHaveLength(5);
  expect(models.requests.at(-1)?.body).not.toMatchObject({ system: expect.stringContaining('outdated') });
  // The two rules about vinyl have become one memory, and since one of them forbids something, the
  // whole is marked `forbids`. The closing day is kept apart, as it ends and they don't.
  expect(memories()).toEqual([`${limit} ${ask}`, closed.fact]);
  expect(getDb().select().from(memoryItems).all()).toMatchObject([{ forbids: true }, { forbids: false }]);
});

test('what ends is told until its last day, and never takes what lasts along', async () => {
  // Only the date is faked, so waiting works as usual. The times have no zone and are local,
  // because a last day ends at the owner's midnight.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2031-03-03T10:00') });
  onTestFinished(() => void vi.useRealTimers());
  const known = () => factsFor('w', { matter: '', most: 20 }).map(memoryText);
  const hours = 'The shop is open on Saturdays.';
  const closed = { fact: 'The shop is not open on Saturdays.', until: '2031-03-05' };
  // The second end lies a year before the faked date. It is ignored and the fact is kept without
  // an end, as it would otherwise be gone at once.
  const facts = [closed, { fact: 'Mrs Pell comes at four.', until: '2030-03-04' }];
  // The lasting rule comes first. The exception told next says the opposite, but has an end, so it
  // must stand beside the rule and not replace it.
  await exchange('We open on Saturdays', ['Noted.'], [learning({ facts: [hours] })]);
  await exchange('But not this week, and Pell comes at four', ['Noted.'], [learning({ facts })]);
  // A day that has passed already was a slip of the model.
  expect(known()).toEqual([facts[1]!.fact, closed.fact, hours]);
  vi.setSystemTime(new Date('2031-03-05T23:00'));
  expect(known()).toContain(closed.fact);
  // Half an hour after midnight the exception is no longer told, though at 23:00 it was, and the
  // rule it covered is still there.
  vi.setSystemTime(new Date('2031-03-06T00:30'));
  expect(known()).toEqual([facts[1]!.fact, hours]);
});

test('the newer word takes the place of the older, also where the model does not say so', async () => {
  await exchange(
    'Riverton gets a discount',
    ['Noted.'],
    [learning({ facts: ['Riverton gets a discount.'] })],
  );
  const now = 'Riverton gets no discount.';
  // The reply has no `outdated`, so the older fact goes only because the new one contradicts it.
  await exchange('Riverton gets none any more', ['Noted.'], [learning({ facts: [now] })]);
  expect(memories()).toEqual([now]);
  // Of what he means, only his earlier words tell.
  const asked = await exchange('No, give them one after all', ['Noted.'], [learning({ outdated: [1] })]);
  expect(asked).toContain(`1. ${now}`);
  expect(memories()).toEqual([]);

  insertMemoryItem({ workspaceId: 'w', type: 'preference', source: 'agent', content: 'Mia pays in full.' });
  await exchange('Sort out the prices', ['Should Mia pay less?'], [learning({})]);
  const answered = await exchange('Kids are kids', ['Then she does.'], [learning({ outdated: [1] })]);
  expect(answered).toContain('1. Mia pays in full.');
  expect(memories()).toEqual([]);
});

test('what he told in another chat while a long answer was written is his newer word', async () => {
  const { promise: rest, resolve: goOn } = Promise.withResolvers<void>();
  const [older, newer] = ['A rush costs 20 percent more.', 'For a rush we take 30 percent.'];
  const ended = exchange(
    'A rush costs 20 percent more. Work that into all offers',
    [{ pause: rest }, 'Done.'],
    [learning({ facts: [older], outdated: [1] })],
  );
  // The other memory may be inserted only after the turn has sent its request. It is then newer
  // than his message, although the turn's own fact is stored later.
  await vi.waitFor(() => expect(models.requests).toHaveLength(1));
  insertMemoryItem({ workspaceId: 'w', type: 'preference', source: 'conversation:other', content: newer });
  goOn();
  await ended;
  // Facts come with the newest word first, and what counts is when something was said. The reply's
  // `outdated: [1]` has not removed the newer fact.
  expect(factsFor('w', { matter: 'A rush', most: 5 }).map(memoryText)).toEqual([newer, older]);
});

test('what he tells anew is his newest word, since he may have written otherwise in between', async () => {
  const old = { content: 'We close at 5 pm.', toldAt: '2026-12-28T08:00:00.000Z' };
  const { id } = insertMemoryItem({ workspaceId: 'w', type: 'preference', source: 'manual', ...old });
  await exchange('We do close at 5', ['Noted.'], [learning({ facts: ['We close at 5 pm.'] })]);
  // There is one row with the old id, so the fact was renewed and not stored a second time. Its
  // date moves on, which puts it ahead of anything told in between.
  const [fact, ...others] = getDb().select().from(memoryItems).all();
  expect(fact).toMatchObject({ id, enabled: true });
  expect(fact!.createdAt > old.toldAt).toBe(true);
  expect(others).toEqual([]);
});

test('what the owner answered in between is told with the exchange', async () => {
  const answer = 'Keep the day for Clara';
  useTool({ name: 'ask_user', execute: async () => ({ answer }) });
  const question = { name: 'ask_user', input: { question: 'Who gets the Saturday?' } };
  const asked = await exchange(
    'Give the day away',
    [{ calls: [question] }],
    ['Clara has it.'],
    [learning({})],
  );
  expect(asked).toContain(`The assistant asked: Who gets the Saturday?\nThe owner answered: ${answer}`);
});

test('where the private route cannot be had, nothing is asked', async () => {
  await exchange('Our buyer is Corvus.', ['Noted.'], [learning({})]);
  const asked = models.requests.length;
  // No access token is set here, so the private route has no model. The call has to fail and must
  // not fall back on the chat's usual model, which the unchanged number of requests shows.
  await expect(summarizeLastExchange(SESSION, 'w', 'reply', { isPrivate: true })).rejects.toThrow();
  expect(models.requests).toHaveLength(asked);
});

test('what he told while no model answered is kept later, from the day on which he told it', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2031-03-05T10:00') });
  onTestFinished(() => void vi.useRealTimers());
  // Each memory becomes a line with its day and text. The lines are sorted, so the order in which
  // the rows were stored doesn't matter.
  const stored = () =>
    getDb()
      .select()
      .from(memoryItems)
      .all()
      .map((item) => `${item.createdAt.slice(0, 10)} ${memoryText(item)}`)
      .toSorted();
  insertMemoryItem({ workspaceId: 'w', type: 'preference', source: 'agent', content: 'Ben has the key.' });
  vi.setSystemTime(new Date('2031-03-06T10:00'));
  models.reply('Noted.');
  // The answer succeeds but the question after it fails, so the exchange remains on the list that
  // `rememberMissed` goes through later.
  models.reply({ fail: 'invalidKey' });
  const chat = { sessionId: SESSION, workspaceId: 'w', modelOverride: 'claude-sonnet-4-6' };
  await sendChatMessage({ ...chat, content: 'Riverton gets a discount, Mia has the key now' });
  await vi.waitFor(() => expect(models.requests).toHaveLength(2));

  vi.setSystemTime(new Date('2031-03-08T10:00'));
  const late = { facts: ['Riverton gets a discount.', 'Mia has the key.'], outdated: [1] };
  const newer = learning({ facts: ['Riverton gets no discount.'] });
  // The order is the answer, the question about the new message, and then the one still owed from
  // two days before. The older words are thus read after the newer ones have been stored.
  for (const reply of ['Noted.', newer, learning(late)]) models.reply(reply);
  await sendChatMessage({ ...chat, content: 'No discount for Riverton after all' });
  // Who has the key is dated the 6th, when it was told, and takes the place of the old fact. The
  // discount from the same message is not stored, because he took it back on the 8th.
  await vi.waitFor(() =>
    expect(stored()).toEqual(['2031-03-06 Mia has the key.', '2031-03-08 Riverton gets no discount.']),
  );
  const asked = models.requests.at(-1)?.prompt;
  // The late question lists just the fact that was known before that message. The newer word on
  // the discount is left out, so that older words can't call it outdated.
  expect(asked).toMatch(/Known facts:\n1\. Ben has the key\.\n\n/);
  expect(asked).not.toContain('after all');
});
