/*
 * Pins down the pure rules behind the composer without rendering anything: when a typed character
 * opens a list, what the list holds, which models are offered or named, and how the agent picker
 * follows the chat. The cases work on plain values, so a failure points at the rule itself.
 */
import { describe, expect, it } from 'vitest';
import { AUTO_AGENT_ID, decidePickerSync, newSessionAgentId } from '../session/useAgentChoice.ts';
import { detectMentionTrigger, mentionGroups, type MentionCandidates, type MentionItem } from './mentions.ts';
import { describeSystemDefault, offeredModels, orphanModelEntry } from './modelChoices.ts';

describe('what is typed', () => {
  // A trigger counts only at the start of a word and on the cursor's line, and a blank ends it. In
  // the two-line case the "@" stands at 14, after 13 characters and the line break.
  it.each<[string, ReturnType<typeof detectMentionTrigger>]>([
    ['write to ada@signs.example', undefined],
    ['see #q3', { type: '#', query: 'q3', startIndex: 4 }],
    ['@sales team', undefined],
    ['/', { type: '/', query: '', startIndex: 0 }],
    ['first line #x\n@od', { type: '@', query: 'od', startIndex: 14 }],
    ['#q3\n', undefined],
    ['and/or', undefined],
    ['open @Q1/Q2', { type: '@', query: 'Q1/Q2', startIndex: 5 }],
  ])('"%s" opens the list it asks for', (text, trigger) => {
    // The cursor is put at the end of the text, as after typing.
    expect(detectMentionTrigger(text, text.length)).toEqual(trigger);
  });

  // The name doubles as the id, which keeps the candidates short.
  const item = (type: MentionItem['type'], name: string): MentionItem => ({ type, id: name, name });
  const candidates: MentionCandidates = {
    agents: [item('agent', 'Odile')],
    artifacts: [item('artifact', 'Quarterly report')],
    playbooks: [item('playbook', 'Reports by mail')],
    guidelines: [],
    contextFiles: [],
    todos: [item('todo', 'Order vinyl')],
    skills: [],
  };
  // Compares types in order, so it also fixes that agents come last when all kinds share "@".
  // "REP" finds "Quarterly report" and "Reports by mail", which shows that case does not matter.
  it.each<['@' | '#', string, boolean, string[]]>([
    ['@', '', false, ['agent']],
    ['#', '', false, ['artifact', 'playbook', 'todo']],
    ['#', 'REP', false, ['artifact', 'playbook']],
    ['@', 'o', true, ['artifact', 'playbook', 'todo', 'agent']],
    ['@', 'zoe', true, []],
  ])('%s%s lists what fits (all kinds: %s)', (trigger, query, unified, types) => {
    expect(mentionGroups(trigger, query, candidates, unified).map(({ type }) => type)).toEqual(types);
  });
});

describe('the model', () => {
  // The starting point is no stored key; each case switches on what it needs.
  const keys = { anthropic: false, openai: false, google: false };

  it('offers only what can be reached', () => {
    // Reduces the offer to its providers, so the test survives changes to single models.
    const providers = (...args: Parameters<typeof offeredModels>) =>
      new Set(offeredModels(...args).map(({ provider }) => provider));
    expect(providers(keys, false)).toEqual(new Set());
    expect(providers({ ...keys, google: true }, false)).toEqual(new Set(['google']));
    expect(providers(keys, true).size).toBeGreaterThan(1);
  });

  it.each([
    [null, undefined],
    ['tavrin-auto', undefined],
    ['claude-opus-5', undefined],
    ['gpt-4o', { name: expect.stringMatching(/ — no longer offered$/), provider: 'openai' }],
    ['made-up-9', { provider: 'anthropic', contextWindow: 200_000, description: /^Unrecognized model/ }],
  ])('keeps a stored choice in sight: %s', (value, entry) => {
    // The description is a pattern, which toMatchObject would not apply to a string, so it is
    // taken out and matched separately.
    const { description, ...rest } = (entry ?? {}) as { description?: RegExp };
    // Without a second argument the value is checked against all selectable models, whatever keys
    // are stored.
    const orphan = orphanModelEntry(value);
    if (entry) expect(orphan).toMatchObject(rest);
    else expect(orphan).toBeUndefined();
    if (description) expect(orphan?.description).toMatch(description);
  });

  it('names what answers when nothing was chosen', () => {
    // With two keys the order of the defaults decides, and Anthropic comes before Google.
    expect(describeSystemDefault({ ...keys, anthropic: true, google: true }, false)).toBe('Claude Sonnet 5');
    expect(describeSystemDefault({ ...keys, openai: true }, false)).toBe('GPT-6 Sol');
    // While loading, a stored key does not count yet.
    expect(describeSystemDefault({ ...keys, openai: true }, true)).toBe('Tavrin Auto');
    expect(describeSystemDefault(keys, false)).toBe('Tavrin Auto');
  });
});

it('lets the agent picker follow the chat that is shown, unless the choice is automatic', () => {
  const state = { startingNewConversation: false, activeSessionId: 'a', isAutoMode: false };
  expect(decidePickerSync(state)).toBe('sync');
  expect(decidePickerSync({ ...state, isAutoMode: true })).toBe('skip');
  expect(decidePickerSync({ ...state, startingNewConversation: true })).toBe('consume_new_conversation');
  // A new conversation is only consumed once it has a session id.
  expect(decidePickerSync({ ...state, startingNewConversation: true, activeSessionId: null })).toBe('skip');
  // The automatic choice starts a session with the assistant's id, while a concrete agent id
  // passes through unchanged.
  expect([newSessionAgentId(AUTO_AGENT_ID), newSessionAgentId('odile')]).toEqual(['__assistant__', 'odile']);
});
