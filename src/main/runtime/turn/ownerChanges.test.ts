/*
 * Runs whole turns against scripted model replies and an input gate that answers for the owner,
 * then checks what reached the tool, the model and the saved trace. Replies are used up in order,
 * so request 0 brings the tool call and request 1 carries its outcome back; that is why the
 * assertions read told(1). The gate's callback runs while a call waits for approval, which lets a
 * test slip in an owner's message at exactly that moment.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { inputGates, type InputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { savedAnswers, SESSION, useTestRuntime, useTool } from '../runtime.fixture.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();
/**
 * Gives the request body as JSON text, in which line breaks are escaped; the patterns below can
 * therefore cross lines with a plain dot.
 */
const told = (request: number) => JSON.stringify(models.requests[request]?.body);

/**
 * With a four-character price this comes to 173 characters, just over the 160 up to which a
 * changed text is quoted whole. Shortening the letter by 13 or more would end the excerpting that
 * the first test expects.
 */
const letter = (price: string) =>
  `Dear Hana, thank you for your patience with our little shop. The two signs cost ${price} together, and we bring them on Friday. All the best for the new year from all of us, Ada`;

/** The model writes a letter, which the owner answers. */
async function sendLetter(answer: () => object) {
  const send = vi.fn(async () => ({ sent: true }));
  useTool({ name: 'send_letter', sideEffects: 'external_send', sideEffectClass: 'write', execute: send });
  const gates: Partial<InputGates> = {
    openDurableChatGate: () => {},
    // The answer travels as JSON text. It is built when the gate is reached, so the callback can
    // act on the running turn first.
    resolveInputGate: async () => ({ resolved: true, answer: JSON.stringify(answer()) }),
  };
  onTestFinished(provide(inputGates, gates as InputGates));
  const input = { to: 'hana@sato.example', body: letter('$380'), copies: [{ to: 'a' }, { to: 'b' }] };
  // Both replies must be queued before the turn is started: the first makes the call, the second
  // closes the turn once the outcome is known.
  models.reply({ calls: [{ name: 'send_letter', input }] });
  models.reply('Done.');
  await t.ask('Write to Hana');
  return { send, input };
}

test('what the owner changed before approving is what the model is told and every record holds', async () => {
  const changed = { to: 'hana@sato.example', body: letter('$395'), copies: [{ to: 'a' }, { to: 'c' }] };
  const { send } = await sendLetter(() => ({ action: 'approve', editedArgs: changed }));
  expect(send).toHaveBeenCalledExactlyOnceWith(changed, expect.anything());
  // Only the words around the change: the model wrote the rest itself.
  expect(told(1)).toMatch(
    /The owner changed this request.*body: \W+…[^…]*two signs cost \$395 together[^…]*…/,
  );
  // Both lists have two entries, so they are compared place by place. Entry 0 is equal and yields
  // no line; entry 1 went from b to c and is reported under its path.
  expect(told(1)).toMatch(/copies\.1\.to: \W+c\W/);
  expect(told(1)).not.toContain('copies.0');
  const calls = savedAnswers().flatMap(({ executionTrace }) => executionTrace ?? []);
  expect(calls.find(({ type }) => type === 'tool_call')).toMatchObject({ input: changed });
});

test('what the owner declined comes back with what he said about it', async () => {
  const { send } = await sendLetter(() => {
    // Injected before the refusal is returned, so the message is already waiting when the next
    // model call is prepared.
    t.runtime.injectChatMessage(SESSION, 'It is $395 by now.');
    return { _cancelled: true };
  });
  expect(send).not.toHaveBeenCalled();
  expect(told(1)).toMatch(/was not approved.*It is \$395 by now\./);
});

test('he is not asked about calls that were written before he said what is wrong with them', async () => {
  const asked: string[] = [];
  useTool({ name: 'send_letter', sideEffects: 'external_send', sideEffectClass: 'write', execute: vi.fn() });
  const gates: Partial<InputGates> = {
    openDurableChatGate: () => {},
    // Every request is refused, and push returns the new length, so the owner's words arrive
    // during the second one. The calls for cem and dia, from the same reply, are then turned back
    // without asking.
    resolveInputGate: async ({ inputId }) => {
      // Without any words of his, a no is for one letter only.
      if (asked.push(inputId) === 2) t.runtime.injectChatMessage(SESSION, 'We are closed until the 7th.');
      return { resolved: true, answer: JSON.stringify({ _cancelled: true }) };
    },
  };
  onTestFinished(provide(inputGates, gates as InputGates));
  const letterTo = (to: string) => ({ name: 'send_letter', input: { to, body: 'Closed until the 8th' } });
  models.reply({ calls: ['ann', 'ben', 'cem', 'dia'].map(letterTo) });
  models.reply({ calls: [letterTo('ann')] });
  models.reply('Done.');
  await t.ask('We are closed until the 8th, tell everybody');
  expect(told(1)).toMatch(/written since.*written since.*We are closed until the 7th\./);
  // The first two, and the one that knows better.
  expect(asked).toHaveLength(3);
  // In order: ann and ben are refused by the owner, cem and dia are held back and so not marked as
  // declined, and the new letter to ann is asked about and refused.
  expect(t.of('tool_result').map(({ declined }) => declined)).toEqual([
    true,
    true,
    undefined,
    undefined,
    true,
  ]);
});
