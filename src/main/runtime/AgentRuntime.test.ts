/*
 * Runs whole turns and run steps of the agent runtime against scripted model replies. A test
 * queues replies in the order in which the model will be asked, sends a message, and then checks
 * the events sent out, the answers saved, and the request bodies the model received. The replies
 * are shared state: their number and order must match the requests that a turn makes. Tests that
 * act in the middle of a turn start listening before they send.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { describe, expect, onTestFinished, test } from 'vitest';
import { inputGates, type InputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, getSqlite, workflowRuns } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import type { Part } from '#tests/support/standIns/modelStandIns.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { incognitoChatStore } from './chat/IncognitoChatStore.ts';
import { addRun, expectOneEnd, savedAnswers, SESSION, useTestRuntime, useTool } from './runtime.fixture.ts';
import { turnServices } from './turn/plugins.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

/**
 * Builds the part of a scripted reply in which the model calls one tool.
 */
const callTool = (name: string, input: object = {}): Part => ({ calls: [{ name, input }] });
/**
 * Joins the tokens of the turn so far, across replies, with nothing put between them.
 */
const streamed = () =>
  t
    .of('token')
    .map(({ content }) => content)
    .join('');

test('a conversation with tool calls is streamed, answered and saved', async () => {
  useTool({ name: 'find_price', execute: async ({ item }) => ({ item, price: 40 }) });
  // The first reply ends in a tool call, so the turn goes on and asks the model again; the second
  // has none and ends it.
  models.reply('Let me ', 'look.', callTool('find_price', { item: 'acrylic' }));
  models.reply('Acrylic costs ', '40 dollars.');

  const end = await t.ask('What does acrylic cost?');
  expect(end).toMatchObject({ type: 'complete', content: 'Acrylic costs 40 dollars.' });
  expectOneEnd(t.events);
  expect(streamed()).toBe('Let me look.Acrylic costs 40 dollars.');
  // Each reply makes one segment, however many tokens it came in.
  expect(t.of('text_segment').map(({ content }) => content)).toEqual([
    'Let me look.',
    'Acrylic costs 40 dollars.',
  ]);
  // The saved content is the last segment alone; the text before the tool call lives on in the
  // trace.
  const [answer] = savedAnswers();
  expect(answer).toMatchObject({ role: 'assistant', content: 'Acrylic costs 40 dollars.' });
  expect(answer!.executionTrace!.map(({ type }) => type)).toEqual(
    expect.arrayContaining(['tool_call', 'tool_result', 'cost_update', 'text_segment']),
  );
  // The tool result is a JSON text inside the JSON body, so its quotes are escaped once more.
  expect(JSON.stringify(models.requests[1]!.body)).toContain('\\"price\\":40');
});

describe('when something fails', () => {
  test('a tool that fails is told to the model as a failure', async () => {
    useTool({ name: 'send_offer', execute: () => Promise.reject(new Error('The printer is offline')) });
    // Both calls come in one reply. The second name is misspelt on purpose: it must give an error
    // result with a suggestion, not end the turn.
    models.reply(callTool('send_offer'), callTool('sned_offer'));
    models.reply('I could not send it.');
    await t.ask('Send the offer');
    expect(t.of('tool_result')).toMatchObject([
      { tool: 'send_offer', outcome: 'error', output: { error: 'The printer is offline' } },
      { outcome: 'error', output: { error: expect.stringContaining('Did you mean: send_offer') } },
    ]);
    // The model needs the reason as well, since it has to explain the failure in its next reply.
    expect(JSON.stringify(models.requests[1]!.body)).toContain('The printer is offline');
  });

  test('a model that breaks off is asked again, and the answer is whole and told once', async () => {
    // Three attempts make one answer: 'It is ' was cut off at the length limit and is kept,
    // 'nearly ' broke off with an error and is dropped, and 'noon.' completes 'It is noon.'
    models.reply('It is ', { cutOff: true });
    models.reply('nearly ', { fail: 'overloaded', retryAfter: 0 });
    models.reply('noon.');
    expect(await t.ask('What time is it?')).toMatchObject({ type: 'complete', content: 'It is noon.' });
    expect(t.of('text_segment').map(({ content }) => content)).toEqual(['It is noon.']);
    // Reads as a window would: tokens are added up, and a superseded segment clears the text. What
    // follows the last clearing must then be the whole answer, without the dropped 'nearly '.
    const read = t.events.reduce((text, event) => {
      if (event.type === 'token') return text + event.content;
      return event.type === 'superseded_text_segment' ? '' : text;
    }, '');
    expect(read).toBe('It is noon.');
  });

  test('what was done before the failure stays in the chat', async () => {
    useTool({ name: 'pay_bill', execute: async () => ({ paid: true }) });
    models.reply('Paying now.', callTool('pay_bill'));
    // Fails the second request, after the tool has already run.
    models.reply({ fail: 'outOfCredit' });
    const end = await t.ask('Pay the bill');
    expect(end.type).toBe('error');
    expectOneEnd(t.events);
    const [answer] = savedAnswers();
    expect(answer!.content).toContain('could not be finished');
    // The payment took place, so its result must stay on record even though the turn ended in an
    // error.
    expect(answer!.executionTrace).toContainEqual(
      expect.objectContaining({ type: 'tool_result', tool: 'pay_bill', outcome: 'ok' }),
    );
    // A failed turn must release the chat, or later messages would join a turn that no longer
    // runs.
    expect(t.runtime.isChatSessionActive(SESSION)).toBe(false);
  });

  test('a call that was cut off at the length limit is not made with half its arguments', async () => {
    let calls = 0;
    useTool({ name: 'write_page', execute: async () => ++calls });
    // The argument text stops inside a string and is no valid JSON. The tool must not run with the
    // empty input or a repaired one.
    models.reply(
      { calls: [{ name: 'write_page', input: {}, argumentText: '{"text": "Once upon' }] },
      { cutOff: true },
    );
    models.reply('The page is not written yet.');
    await t.ask('Write a page');
    expect(calls).toBe(0);
    // The call still gets a result, so the model learns that the page was not written.
    expect(t.of('tool_result')).toMatchObject([{ outcome: 'error' }]);
  });

  test('an answer that hits the length limit is gone on with', async () => {
    // The cut-off text is kept and the next reply is joined to it with nothing in between.
    models.reply('One, two, ', { cutOff: true });
    models.reply('three.');
    expect(await t.ask('Count')).toMatchObject({ content: 'One, two, three.' });
  });

  test('a model that says nothing twice has not answered', async () => {
    // Five empty replies are queued, so that further attempts would meet silence as well.
    for (let call = 0; call < 5; call++) models.reply('');
    expect(await t.ask('Hello')).toMatchObject({ type: 'error' });
    expectOneEnd(t.events);
  });
});

describe('stopping', () => {
  // An owner who never answers: the question ends just when its signal aborts, and then as not
  // resolved.
  const neverAnswered: InputGates = {
    openDurableChatGate: () => {},
    resolveInputGate: ({ signal }) =>
      new Promise((resolve) => {
        signal?.addEventListener('abort', () => resolve({ resolved: false, reason: 'aborted' }));
      }),
    recordChatAnswer: () => false,
    provide: () => false,
    hasPending: () => true,
  };

  test.each([
    {
      what: 'while the model is silent',
      script: () => models.reply({ stall: true }),
      until: async () => {
        // A silent model causes no token to wait for, so the arrival of the request is the sign
        // that the turn is under way.
        while (models.requests.length === 0) await wait(5);
      },
      saved: 'Stopped before this answer was finished.',
    },
    {
      what: 'in the middle of the answer',
      script: () => models.reply('The first half', { stall: true }),
      until: () => t.next('token'),
      saved: 'The first half\n\n_Stopped before this answer was finished._',
    },
    {
      what: 'while a tool runs that does not listen',
      script: () => models.reply(callTool('send_mail')),
      until: () => t.next('tool_call').then(() => wait(20)),
      saved: 'Stopped',
      result: 'Whether it took effect is not known',
    },
    {
      what: 'while a tool still prepares its act',
      script: () => models.reply(callTool('book_room')),
      until: () => t.next('tool_call').then(() => wait(20)),
      saved: 'Stopped',
      result: 'Nothing was done',
    },
    {
      what: 'while the owner is asked',
      script: () => models.reply(callTool('order_paint')),
      until: () => t.next('ui_panel'),
      saved: 'Stopped',
      result: 'Nothing was done',
    },
  ])('$what leaves a truthful answer', async ({ script, until, saved, result }) => {
    const takeBack = provide(inputGates, neverAnswered);
    let ordered = false;
    // Never settles and takes no notice of a signal. It has not said whether it acted, so the
    // saved result must leave that open.
    useTool({ name: 'send_mail', execute: () => new Promise(() => {}) });
    useTool({
      name: 'book_room',
      execute(_input, { noteActs }) {
        // Tells the runtime that nothing has been done yet, which is why stopping here may be
        // reported as 'Nothing was done'.
        noteActs?.(false);
        return new Promise(() => {});
      },
    });
    // Its side effect makes the runtime ask the owner first; the flag shows whether it ran without
    // an answer.
    useTool({ name: 'order_paint', sideEffects: 'external_send', execute: async () => (ordered = true) });
    script();
    // Both waits begin before the message is sent, so an early event cannot slip past them.
    const reached = until();
    const ended = t.next('complete');
    await t.runtime.sendMessage(t.task());
    await reached;
    // True means that a running turn was stopped. The answer is already saved when this resolves,
    // as the next check reads it without waiting.
    expect(await t.runtime.abortChat(SESSION)).toBe(true);

    expect(savedAnswers()).toMatchObject([{ content: expect.stringContaining(saved) }]);
    // A stop ends in a complete event, not in an error, and the window shows the same text that
    // was saved.
    expect(await ended).toMatchObject({ stopped: true, content: savedAnswers()[0]!.content });
    if (result) expect(JSON.stringify(savedAnswers()[0]!.executionTrace)).toContain(result);
    expect(t.runtime.isChatSessionActive(SESSION)).toBe(false);
    // There is nothing left to stop, so the second call says false.
    expect(await t.runtime.abortChat(SESSION)).toBe(false);

    // The chat must take a new message after the stop. The two complete events are the stopped
    // turn and this one.
    models.reply('Here I am.');
    await t.ask('Are you there?');
    expect(t.of('complete')).toHaveLength(2);
    // Checked after the next turn, so an order carried out late would show up too.
    expect(ordered).toBe(false);
    takeBack();
  });

  test.each([
    [{}, [expect.stringContaining('because Tavrin was closed')]],
    // The next start asks the planner again, as long as nothing answers the owner.
    [{ authoringSessionId: 'plan' }, []],
  ])('closing Tavrin ends a turn of %j and waits for what it writes', async (fields, answers) => {
    // The stalled reply keeps the turn open, so that closing meets an answer that is half written.
    models.reply('The first half', { stall: true });
    const begun = t.next('token');
    await t.runtime.sendMessage(t.task(fields));
    await begun;
    await t.runtime.shutdown();
    // Read directly after shutdown, without a wait: the partial answer must be on disk by then.
    expect(savedAnswers().map(({ content }) => content)).toEqual(answers);
    // Once closed, the runtime takes no new messages.
    await expect(t.runtime.sendMessage(t.task())).rejects.toThrow('Tavrin is closing');
  });
});

describe('messages sent into a running turn', () => {
  test('join it, and every one is answered', async () => {
    // Tokens come more than once, so the flag keeps the second message from being sent again with
    // each of them.
    let said = false;
    useTool({
      name: 'look_up',
      execute: async () => {
        // Sent while the tool runs, so it is there before the model is asked for the second time.
        await t.runtime.sendMessage(t.task({ userMessage: 'Only blue ones' }));
        return 'found 3';
      },
    });
    t.runtime.on(`chat:${SESSION}`, ({ type }) => {
      // Waits for the second request, so that the question about the price falls into the
      // streaming of 'Two are blue.' and needs a third request.
      if (type !== 'token' || said || models.requests.length < 2) return;
      said = true;
      void t.runtime.sendMessage(t.task({ userMessage: 'And the price?' }));
    });
    models.reply(callTool('look_up'));
    models.reply('Two are blue.');
    models.reply('They cost 5 dollars.');
    const end = await t.ask('Which signs are left?');

    // Both replies make one answer, parted by a blank line, with one end event and one saved
    // message.
    expect(end).toMatchObject({ type: 'complete', content: 'Two are blue.\n\nThey cost 5 dollars.' });
    expectOneEnd(t.events);
    expect(t.of('chat_message_queued').map(({ content }) => content)).toEqual([
      'Only blue ones',
      'And the price?',
    ]);
    expect(t.of('user_steer_message')).toHaveLength(2);
    // Request 1 follows the tool and carries the first message; request 2 follows 'Two are blue.'
    // and carries the second.
    expect(JSON.stringify(models.requests[1]!.body)).toContain('Only blue ones');
    expect(JSON.stringify(models.requests[2]!.body)).toContain('And the price?');
    expect(savedAnswers()).toHaveLength(1);
  });

  test('one that comes when the work has reached its limit is answered as well', async () => {
    useTool({ name: 'look_up', execute: async () => 'nothing yet' });
    let said = false;
    t.runtime.on(`chat:${SESSION}`, ({ type }) => {
      // The tool calls bring no text, so the first token belongs to the closing words about the
      // search, when the limit is already reached.
      if (type !== 'token' || said) return;
      said = true;
      void t.runtime.sendMessage(t.task({ userMessage: 'Never mind. What time is it?' }));
    });
    // With a limit of one round, the first call uses it up and the second goes beyond it. The
    // third reply closes the search, and the fourth answers the late message.
    models.reply(callTool('look_up'));
    models.reply(callTool('look_up'));
    models.reply('I found nothing in one search.');
    models.reply('It is noon.');
    expect(await t.ask('Find my keys', { maxToolIterations: 1 })).toMatchObject({
      content: 'I found nothing in one search.\n\nIt is noon.',
    });
  });

  test('one that comes with the end event starts the next turn', async () => {
    models.reply('First.');
    models.reply('Second.');
    const both = new Promise<void>((resolve) => {
      t.runtime.on(`chat:${SESSION}`, ({ type }) => {
        if (type !== 'complete') return;
        // Relies on t having recorded this event already: the count is 1 at the end of the first
        // turn and 2 at the end of the second.
        if (t.of('complete').length === 1) void t.runtime.sendMessage(t.task({ userMessage: 'Next' }));
        else resolve();
      });
    });
    await t.runtime.sendMessage(t.task());
    await both;
    expect(savedAnswers().map(({ content }) => content)).toEqual(['First.', 'Second.']);
    // A queued event would mean that the message had joined the turn that was just ending.
    expect(t.of('chat_message_queued')).toEqual([]);
  });
});

test('a window that comes back in the middle loses nothing and doubles nothing', async () => {
  useTool({ name: 'look_up', execute: async () => 'found' });
  models.reply({ thinking: ['Where ', 'is it?'] }, 'I will look. ', callTool('look_up'));
  // The pauses hold the answer open long enough for a window to come back between its parts.
  models.reply('It is ', { pause: 30 }, 'in ', { pause: 30 }, 'the shed.');
  const ended = t.next('complete');
  await t.runtime.sendMessage(t.task({ userMessage: 'Where is the ladder?' }));
  // Moves on once the second reply has begun, so that the replay is taken from its middle.
  while (!streamed().includes('It is')) await wait(1);

  // As the window does: listen first, then ask for what was, then go on with what is newer.
  const live: { sequence: number; text: string }[] = [];
  t.runtime.on(`chat:${SESSION}`, (event, sequence) => {
    if (event.type === 'token') live.push({ sequence, text: event.content });
  });
  await wait(10);
  const replay = t.runtime.liveChat(SESSION)!;
  await ended;
  // Tokens up to the sequence of the replay are already in its text. Adding them would double
  // them, so just the later ones count.
  const later = live.filter(({ sequence }) => sequence > replay.sequence).map(({ text }) => text);
  // The replayed text covers the segment still being written; 'I will look.' is finished and comes
  // as an event instead.
  expect(replay.accumulatedText + later.join('')).toBe('It is in the shed.');
  const types = replay.events.map(({ type }) => type);
  // The finished thinking and the finished first segment must each be replayed once, in the order
  // they came.
  expect(types.filter((type) => type === 'text_segment' || type === 'reasoning')).toEqual([
    'reasoning',
    'text_segment',
  ]);
  // Once the turn has ended there is no live state to replay.
  expect(t.runtime.liveChat(SESSION)).toBeNull();
});

test('an incognito chat leaves no word on disk', async () => {
  useTool({ name: 'look_up', execute: async () => 'a kumquat' });
  models.reply('Looking for the kumquat.', callTool('look_up'));
  models.reply('The kumquat is ripe.');
  await t.ask('Tell me about the kumquat', { incognito: true });
  // Searches the bytes of the whole database, so the word would be found in whichever table it had
  // been written to.
  expect(getSqlite().serialize().includes('kumquat')).toBe(false);
  // The answer is still there for the chat, held in the incognito store instead.
  expect(incognitoChatStore.list(SESSION)).toMatchObject([{ content: 'The kumquat is ripe.' }]);
});

test.each([
  [{}, ['And in red?']],
  [{ isSubAgent: true }, []],
])('offers what to ask next after the answer of %j', async (fields, suggestions) => {
  const before = turnServices.generateFollowupSuggestions;
  // Offers a question for this exact answer alone, so the test also proves which text is handed
  // over.
  turnServices.generateFollowupSuggestions = async ({ assistantAnswer }) =>
    assistantAnswer === 'Blue signs cost 5 dollars.' ? ['And in red?'] : [];
  // turnServices is shared, so the real function must be put back for later tests.
  onTestFinished(() => void (turnServices.generateFollowupSuggestions = before));
  models.reply('Blue signs cost 5 dollars.');
  await t.ask('What do signs cost?', fields);
  // Suggestions may follow the end event. The wait lets them arrive, and in the case of a
  // sub-agent gives a wrong one time to show up.
  await wait(5);
  expect(t.of('followup_suggestions').flatMap((event) => event.suggestions)).toEqual(suggestions);
});

describe('steps of a run', () => {
  // A step belongs to a run and has no chat, so its events are followed under the name of the run.
  const step = { type: 'playbook-step', sessionId: undefined, runId: 'run' } as const;

  test.each([
    [{}, 'applied'],
    [{ roomTarget: 'card' }, 'recorded'],
  ])('begin with what the owner has said before (%j)', async (inputs, state) => {
    // Just the first entry is due: the second was applied earlier and the third has no content.
    const roomPendingFollowups = [
      { content: 'Use blue', state: 'queued' },
      { content: 'Old', state: 'applied' },
      { state: 'queued' },
    ];
    addRun({ inputs: { ...inputs, roomPendingFollowups } });
    // Said before the queue is set up. Setting it up must keep this message and put the stored
    // 'Use blue' ahead of it.
    t.runtime.steerRun('run', 'And hurry');
    t.runtime.initSteerQueue('run');
    models.reply('Blue it is.');
    const events: AgentEvent[] = [];
    t.runtime.on('run:run', (event) => events.push(event));
    await t.runtime.executeStep(t.task(step));
    expect(events.filter(({ type }) => type === 'steer_injected')).toEqual([
      { type: 'steer_injected', content: 'Use blue' },
      { type: 'steer_injected', content: 'And hurry' },
    ]);
    // Reads the run back from the database: the entry must no longer be queued, or the next step
    // would say it again. With a roomTarget it is marked recorded, otherwise applied.
    const [first] = getDb().select().from(workflowRuns).get()!.inputs.roomPendingFollowups as {
      state: string;
    }[];
    expect(first!.state).toBe(state);
  });

  test('answer with their result, and take what the owner says to the run', async () => {
    t.runtime.steerRun('run', 'Use the new price list');
    models.reply('Done.');
    const result = await t.runtime.executeStep(t.task(step));
    expect(result).toMatchObject({ content: 'Done.', promptFingerprint: expect.any(String) });
    expect(result.costUsd).toBeGreaterThan(0);
    expect(JSON.stringify(models.requests[0]!.body)).toContain('Use the new price list');
    // The result goes to the caller of the step; nothing is saved as an answer in a chat.
    expect(savedAnswers()).toEqual([]);
  });

  test('fail with the reason, and end at once when the run stops', async () => {
    // A step reports failure by rejecting, unlike a chat turn, which ends with an error event.
    models.reply({ fail: 'invalidKey' });
    await expect(t.runtime.executeStep(t.task(step))).rejects.toThrow(/key/i);
    models.reply({ stall: true });
    const stop = new AbortController();
    // Not awaited yet, because the stalled reply would keep it from ever settling without the
    // stop.
    const running = t.runtime.executeStep(t.task(step), stop.signal);
    // A reply that nobody has asked for would be given to the next test.
    while (models.requests.length < 2) await wait(5);
    stop.abort();
    await expect(running).rejects.toThrow();
  });

  test('stop at their caps and say so', async () => {
    useTool({ name: 'look_up', execute: async () => 'nothing yet' });
    // The first call uses up the one round allowed. The second is over the cap, so the model is
    // asked once more for a closing answer, and 'Still looking.' is not part of the result.
    models.reply(callTool('look_up'));
    models.reply('Still looking.', callTool('look_up'));
    models.reply('I found nothing in one search.');
    const result = await t.runtime.executeStep(t.task({ ...step, maxToolIterations: 1 }));
    expect(result).toMatchObject({ capped: true, content: 'I found nothing in one search.' });
  });

  test('refuse to start when none of their tools can be had', async () => {
    // No tool of this name is set up here, so the list matches nothing. No reply is scripted, as
    // the step must be refused before the model is asked.
    const task = t.task({ ...step, allowedToolNames: ['post_expense'] });
    await expect(t.runtime.executeStep(task)).rejects.toThrow(
      'Guided mode: allowedToolNames [post_expense] matched zero available tools.',
    );
  });
});
