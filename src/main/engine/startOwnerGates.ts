/*
 * Connects the contract for asking the owner with the gates that hold the questions, then closes
 * chat questions left over without anyone waiting.
 */
import { inputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { createLogger } from '#main/log/index.ts';
import { chatGateStore } from './gates/chatGateStore.ts';
import { inputGate } from './gates/InputGate.ts';
import { resolveInputGate } from './gates/resolveInputGate.ts';

const log = createLogger('input-gates');

/** Lets agents ask the owner. To be called before anything takes up interrupted work. */
export function startOwnerGates(): () => void {
  const withdraw = provide(inputGates, {
    openDurableChatGate: chatGateStore.open,
    resolveInputGate,
    recordChatAnswer: chatGateStore.recordAnswer,
    // Wrapped in a function so that `inputGate` remains the receiver of the call.
    provide: (inputId, answer) => inputGate.provide(inputId, answer),
    hasPending: (inputId) => inputGate.hasPending(inputId),
  });
  const abandoned = chatGateStore.closeAbandoned();
  if (abandoned > 0) log.info({ abandoned }, 'Closed questions that nobody waits for any more');
  // Takes back the contract alone; questions closed above stay closed.
  return withdraw;
}
