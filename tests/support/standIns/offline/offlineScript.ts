import type { Part } from '../script.ts';

/** Something that can be tried by hand without a model: the owner types a word, and the agent calls a tool. */
export interface OfflineScript {
  /** What the owner types, or the first line of a playbook's instructions, in lower case. */
  words: string;
  /** What that brings, for the list in the default answer. Not for a playbook. */
  brings?: string;
  /** Must be on offer: calls that only read the chat, such as its summary, never start a script. */
  tool: string;
  /** What the model says next, given the results of its calls so far, each as JSON text. */
  answer(results: string[], offeredTools: readonly string[]): Part[];
}
