/*
 * Checks the pure functions behind the thread: the order of messages, the split of a saved reply
 * into trace and text, the clock and the message times. Nothing is rendered. Messages and traces
 * are built by small helpers, and withEchoes is run for real where the order or the keys depend on
 * what it adds to stored messages.
 */
import { describe, expect, it } from 'vitest';
import type { ActivityState } from '../model/activity/activityState.ts';
import { initialTraceState } from '../model/activity/activityState.ts';
import { withEchoes, type SessionMessage } from '../session/sessionMessages.ts';
import { arrangeMessages } from './arrangeMessages.ts';
import { formatClock } from './ReplyClock.tsx';
import { formatMessageTime } from './formatMessageTime.ts';
import { readReply } from './readReply.ts';

/**
 * The content doubles as id and key, so expectations can name messages by their text. What is
 * given in more is spread last and wins, which lets two messages share a text under different ids.
 */
const say = (
  role: SessionMessage['role'],
  content: string,
  more: Partial<SessionMessage> = {},
): SessionMessage => ({ id: content, key: content, role, content, timestamp: '', ...more });
/**
 * The shape that arrangeMessages looks for in a trace: an event of this type whose content is a
 * string.
 */
const steered = (content: string) => ({ executionTrace: [{ type: 'user_steer_message', content }] });
const textsOf = (messages: SessionMessage[]) => messages.map(({ content }) => content);

describe('the order of a conversation', () => {
  // A turn that has read nothing and knows of nothing queued; each case overrides only what it is
  // about.
  const running = { told: [] as string[], queuedMessageIds: new Set<string>(), queuedTexts: [] as string[] };

  it('tells what was said into a reply once: there', () => {
    const messages = [
      say('user', 'Which?'),
      say('user', 'Only cheap ones'),
      say('user', 'Which?', { id: 'again' }),
      say('assistant', 'These.', steered('Only cheap ones')),
      say('user', 'Thanks'),
    ];
    // Compared by id because “Which?” was asked twice. The steer takes out the one message with
    // its text, the first stays as the question being answered, and “Thanks” follows at the end
    // because no reply has come after it.
    expect(arrangeMessages(messages, null).rows.map(({ id }) => id)).toEqual([
      'Which?',
      'again',
      'These.',
      'Thanks',
    ]);
  });

  // The first message after the last reply is what the turn answers, so it stays in the rows and
  // is never queued.
  it('puts what the running turn has not read yet below its reply', () => {
    const messages = [say('user', 'Which?'), say('user', 'Cheap ones'), say('user', 'In red')];
    const arrange = (turn: Partial<typeof running>) => {
      const { rows, queued } = arrangeMessages(messages, { ...running, ...turn });
      return [textsOf(rows), textsOf(queued)];
    };
    const queuedMessageIds = new Set(['Cheap ones', 'In red']);
    expect(arrange({ queuedMessageIds })).toEqual([['Which?'], ['Cheap ones', 'In red']]);
    // A text that the turn has read is told inside the reply, so “Cheap ones” leaves both lists,
    // although its id is still in the queued set.
    expect(arrange({ queuedMessageIds, told: ['Cheap ones'] })).toEqual([['Which?'], ['In red']]);
    // After a reload the ids are gone, and the turn itself knows the texts.
    expect(arrange({ queuedTexts: ['In red'], told: ['Cheap ones'] })).toEqual([['Which?'], ['In red']]);
  });

  it('leaves what a stopped reply never read below it', () => {
    // unreadIds names the messages that the reply never read; withEchoes turns that into notSent
    // on the message itself.
    const ending = { kind: 'stopped', note: '', unreadIds: ['In red'] };
    const stored = [
      say('user', 'Which?'),
      say('user', 'In red'),
      { ...say('assistant', 'The'), ending },
      say('user', 'Go on'),
    ];
    // “In red” was stored before the reply but comes out after it, since arrangeMessages adds
    // unsent messages behind the reply they waited for.
    const { rows } = arrangeMessages(withEchoes(stored as never, [], 'chat'), null);
    expect(rows.map(({ content, notSent }) => [content, notSent])).toEqual([
      ['Which?', false],
      ['The', false],
      ['In red', true],
      ['Go on', false],
    ]);
  });

  it('shows a message at once, and keeps its place when it is stored', () => {
    const echo = { key: 'sent-1', sessionId: 'chat', content: 'Hi', timestamp: '' };
    const stored = { id: 'm1', role: 'user', content: 'Hi', createdAt: '' } as Parameters<
      typeof withEchoes
    >[0][0];
    const keys = (...args: Parameters<typeof withEchoes>) =>
      withEchoes(...args).map(({ id, key }) => [id, key]);
    // Before it has a stored id, an echo uses its key as id. Once userMessageId is known the id
    // changes but the key does not, so a list keyed by it keeps the same row. With the stored
    // message present as well, there is still one entry and not two.
    expect(keys([], [echo], 'chat')).toEqual([['sent-1', 'sent-1']]);
    expect(keys([], [echo], 'other')).toEqual([]);
    expect(keys([], [{ ...echo, userMessageId: 'm1' }], 'chat')).toEqual([['m1', 'sent-1']]);
    expect(keys([stored], [{ ...echo, userMessageId: 'm1' }], 'chat')).toEqual([['m1', 'sent-1']]);
  });
});

describe('a saved reply', () => {
  const trace = (...narration: ActivityState['narration']) => ({ ...initialTraceState, narration });
  const prose = (content: string) => ({ kind: 'prose', content }) as const;
  const action = { kind: 'action', tool: 'web_search', id: 'a' } as const;

  // Each row holds a title, the saved content, the trace, the number of narration nodes that
  // remain and the text left over. In the last row “Four.” is not found in “Five.”, so the prose
  // after the action is cut, one node of two remains and the whole text stands.
  it.each<[string, string, ActivityState | undefined, unknown, string]>([
    ['without a trace', 'Four.', undefined, undefined, 'Four.'],
    ['told whole', 'One.\n\nFour.', trace(prose('One.'), action, prose('Four.')), 3, ''],
    ['with a report after it', 'Four.\n\n---\nReport', trace(action, prose('Four.')), 2, '---\nReport'],
    ['changed after it was told', 'Five.', trace(action, prose('Four.')), 1, 'Five.'],
  ])('%s says everything once', (_, content, traceState, nodes, text) => {
    const reply = readReply({ content }, traceState);
    expect([reply.traceState?.narration.length, reply.text]).toEqual([nodes, text]);
  });

  it('knows how it broke off from its ending, not from its words', () => {
    const note = 'Stopped before this answer was finished.';
    // The same words are stripped only when an ending comes with them; without one they count as
    // part of the answer.
    const content = `Half\n\n_${note}_`;
    expect(readReply({ content, ending: { kind: 'stopped', note } }, undefined).text).toBe('Half');
    expect(readReply({ content }, undefined).text).toBe(content);
  });
});

// 3605 seconds give 1 hour, 60 % 60 = 0 minutes and 5 seconds. Minutes are padded only behind
// hours, hence 0:05 but 1:00:05.
it.each([
  [5, '0:05'],
  [84, '1:24'],
  [3605, '1:00:05'],
])('%i seconds are %s on the clock', (seconds, text) => {
  expect(formatClock(seconds)).toBe(text);
});

it('says the day only of what was said on another one', () => {
  // Months count from zero, so 2 is March. The dates are built in local time and formatted in
  // local time, which keeps the results the same in every time zone.
  const now = new Date(2026, 2, 5, 18);
  // Intl may put a narrow no-break space before AM or PM, so it is replaced by a plain one before
  // comparing.
  const at = (...time: [number, number, number, number, number]) =>
    formatMessageTime(new Date(...time).toISOString(), now).replaceAll('\u202f', ' ');
  expect(at(2026, 2, 5, 9, 41)).toBe('9:41 AM');
  expect(at(2026, 2, 4, 9, 41)).toBe('Mar 4, 9:41 AM');
  expect(at(2025, 2, 5, 9, 41)).toBe('Mar 5, 2025, 9:41 AM');
  expect(formatMessageTime('', now)).toBe('');
});
