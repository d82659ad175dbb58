/*
 * These tests plug their own hooks and link audit into the lists and services that turns share,
 * run a turn against queued model answers, and check what was reported, saved and sent to the
 * model. The first part covers guards before a tool and hooks around model calls. The second
 * covers which links in a final answer count as supported. What is plugged in is taken out again
 * when the test finishes, because later tests use the same objects.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { upsertSetting } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import type { Part } from '#tests/support/standIns/modelStandIns.ts';
import { savedAnswers, useTestRuntime, useTool } from '../runtime.fixture.ts';
import type { LinkAudit, ToolVerdict, TurnHooks } from './hooks.ts';
import { turnHooks, turnServices } from './plugins.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

const callTool = (name: string, input: object = {}): Part => ({ calls: [{ name, input }] });
/**
 * The body is read as JSON text, so a line break in a message shows up as a backslash and an "n".
 */
const told = (request: number) => JSON.stringify(models.requests[request]!.body);

/** Plugs hooks in for the time of a test, in front of those that stand in the list. */
function useHooks(...hooks: TurnHooks[]): void {
  const list = turnHooks as TurnHooks[];
  list.unshift(...hooks);
  // Removal counts from the front, so it is right only while nothing plugged in later is still
  // standing there.
  onTestFinished(() => void list.splice(0, hooks.length));
}

function useLinkAudit(audit: LinkAudit): void {
  const before = turnServices.linkAudit;
  turnServices.linkAudit = audit;
  onTestFinished(() => void (turnServices.linkAudit = before));
}

/**
 * With `mustAnswer` a guard that throws denies the call; without it the next guard is asked.
 */
const guard = (beforeTool: () => ToolVerdict, mustAnswer = false): TurnHooks => ({
  name: 'test guard',
  mustAnswer,
  beforeTool,
});
const broken = () => {
  throw new Error('broken');
};

test.each<[string, TurnHooks[], object, number]>([
  [
    'refuses',
    [guard(() => ({ refuse: 'Not now.' })), guard(broken)],
    { outcome: 'denied', output: { error: 'Not now.' } },
    0,
  ],
  ['answers in its place', [guard(() => ({ answer: 'mock' }))], { outcome: 'ok', output: 'mock' }, 0],
  ['vouches for the owner', [guard(() => ({ approved: true }))], { outcome: 'ok', output: 'sent' }, 1],
  ['fails and is passed over', [guard(broken), guard(() => ({ approved: true }))], { outcome: 'ok' }, 1],
  [
    'fails although it must answer',
    [guard(broken, true), guard(() => ({ approved: true }))],
    { outcome: 'denied' },
    0,
  ],
])('a guard that %s', async (_, hooks, result, runs) => {
  const send = vi.fn(async () => 'sent');
  useTool({ name: 'send_letter', sideEffects: 'external_send', execute: send });
  useHooks(...hooks);
  models.reply(callTool('send_letter'));
  models.reply('Done.');
  await t.ask('Send it');
  expect(t.of('tool_result')).toMatchObject([result]);
  // The result alone does not tell whether the tool ran: "mock" is a success too, with no letter
  // sent.
  expect(send).toHaveBeenCalledTimes(runs);
});

test('the conversation can be shortened, and the plan is told again', async () => {
  // The second item has no status on purpose: the model must be told of it as pending.
  const items = [{ text: 'Collect', status: 'done' }, { text: 'Sort' }];
  useTool({
    name: 'create_plan',
    execute: async (_, { emit, trace }) => {
      emit({ type: 'plan', items });
      trace.push({ type: 'plan', items });
      return 'planned';
    },
  });
  useHooks({
    name: 'shortener',
    beforeModelCall: (turn) => {
      // One model call has been made by then, so this changes the second request. The owner's
      // question goes with the rest, which is why "Sort it" must be missing there.
      if (turn.iterations === 1) turn.messages = [{ role: 'user', content: 'Summary so far' }];
    },
    beforeFinalAnswer: (turn) => {
      // The second answer is sent back and the third accepted. Without this line the hook would
      // send back each answer until the follow-ups are used up.
      if (turn.iterations > 2) return false;
      turn.notify('[System notice] Name the price.');
      return true;
    },
  });
  models.reply(callTool('create_plan'));
  models.reply('It is sorted.');
  models.reply('It is sorted and costs 5 dollars.');
  // The answer that was sent back is closed as a segment of its own, so only the last one is the
  // content.
  expect(await t.ask('Sort it')).toMatchObject({ content: 'It is sorted and costs 5 dollars.' });
  expect(told(1)).toContain('1. [done] Collect\\n2. [pending] Sort');
  expect(told(1)).not.toContain('Sort it');
  expect(told(2)).toContain('Name the price.');
});

const audit: LinkAudit = {
  auditUntraceableIdentifiers: (answer, urls) => ({
    untraceable: [...answer.matchAll(/https:\/\/\S+/g)]
      .map(([url]) => url)
      .filter((url) => ![...urls].some((known) => known.startsWith(url))),
  }),
  // Repair changes nothing, so the links found before go straight on to be taken out.
  repairUntraceableUrls: async (answer) => answer,
  stripUntraceableUrls: (answer, untraceable) => ({
    content: untraceable.reduce((text, url) => text.replace(url, '[link]'), answer),
    stripped: [...untraceable],
    skipped: [],
  }),
};

/**
 * One link for each kind of source: a tool's result, the owner's question and an answer of an
 * earlier turn.
 */
const supported = 'https://found.example/a https://asked.example/b https://earlier.example/d';

test.each([
  ['enforce', `See ${supported} [link]`, 1],
  ['log', `See ${supported} https://made.up/c`, 0],
])('with the audit set to "%s" the answer is "%s"', async (mode, content, stripped) => {
  useLinkAudit(audit);
  upsertSetting('w', 'final_answer_audit', mode);
  useTool({ name: 'search', execute: async () => ({ hits: [{ url: 'https://found.example/a' }] }) });
  models.reply(callTool('search'));
  models.reply(`See ${supported} https://made.up/c`);
  const conversationHistory = [{ role: 'assistant', content: 'It is on https://earlier.example/d' }];
  expect(await t.ask('What is on https://asked.example/b ?', { conversationHistory })).toMatchObject({
    content,
  });
  expect(savedAnswers()[0]!.content).toBe(content);
  // Both modes report the invented link; only "enforce" goes on to take it out.
  expect(t.of('untraceable_identifiers')).toMatchObject([{ count: 1, samples: ['https://made.up/c'] }]);
  expect(t.of('urls_stripped')).toHaveLength(stripped);
});

test('a page that could not be read is no source for its link', async () => {
  useLinkAudit(audit);
  useTool({
    name: 'read_page',
    execute: async () => ({ error: 'https://made.up/a: see https://help.example/x' }),
  });
  // The address is given without its scheme, so it can be matched with the error only by its host.
  // "made.up" was asked for and is no source; "help.example" was not, and stays.
  models.reply({ calls: [{ name: 'read_page', input: { url: 'made.up/a' } }] });
  models.reply('See https://made.up/a https://help.example/x');
  expect(await t.ask('Where?')).toMatchObject({ content: 'See [link] https://help.example/x' });
});

test('nor is one that an earlier turn could not read, or what was said beside the call', async () => {
  useLinkAudit(audit);
  models.reply('See https://made.up/a https://made.up/b https://help.example/x');
  // An earlier turn keeps no outcome, so the failure is known only by the text beginning with an
  // error field.
  const result = JSON.stringify({ error: 'https://made.up/b answered 404: see https://help.example/x' });
  // The id "c" ties the result to its input, which rules out the link ending in "b". The one
  // ending in "a" stands in words beside a call, and those support nothing.
  const conversationHistory = [
    {
      role: 'assistant',
      content: 'It may be on https://made.up/a.',
      toolCalls: [{ id: 'c', name: 'read_page', input: { url: 'https://made.up/b' } }],
    },
    { role: 'user', content: '', toolResults: [{ toolCallId: 'c', toolName: 'read_page', result }] },
  ];
  expect(await t.ask('Where?', { conversationHistory })).toMatchObject({
    content: 'See [link] [link] https://help.example/x',
  });
});
