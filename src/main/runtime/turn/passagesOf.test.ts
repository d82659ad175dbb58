/*
 * Checks which texts a tool gets from textsRead while its own call is under way. The first call
 * puts a result into the trace, and the second captures the list for the assertions.
 */
import { expect, test } from 'vitest';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestRuntime, useTool } from '../runtime.fixture.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

test('a tool can look up all that the agent has read, but not what it has written', async () => {
  let read: string[] | undefined;
  useTool({ name: 'read_file', execute: async () => 'Brass: 140' });
  useTool({ name: 'write_file', execute: async (_, { textsRead }) => (read = textsRead?.()) });
  models.reply({ calls: [{ name: 'read_file', input: {} }] });
  models.reply('Let me write it down.', { calls: [{ name: 'write_file', input: { text: 'Copper: 90' } }] });
  models.reply('Done.');
  const conversationHistory = [
    { role: 'user', content: 'We are closed on Mondays.' },
    { role: 'assistant', content: 'Steel: 70' },
  ];
  await t.ask('What is brass?', { conversationHistory });
  const [first, ...others] = read ?? [];
  expect(first).toContain('Brass: 140');
  // The list runs backwards: the question, the history, the notes, then the system prompt.
  expect(others.join('\n')).toMatch(/What is brass\?[^]*closed on Mondays[^]*Today is[^]*# The owner/);
  // Copper stands in the arguments of a call and Steel in an assistant message, both the agent's
  // own words.
  expect(read?.join('\n')).not.toMatch(/Copper|Steel/);
});
