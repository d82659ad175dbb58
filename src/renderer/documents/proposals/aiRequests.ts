/** What the owner can ask of the AI for one block, and what is sent for it. */
import type { AiAssistInput } from '#shared/schemas/aiAssist.ts';

export type AiAction =
  | 'ask'
  | 'continue'
  | 'summarize'
  | 'translate'
  | 'improve_writing'
  | 'shorten'
  | 'custom';

export interface AiRequest {
  action: string;
  selectionText: string;
  prompt: string;
}

/** These add to the document. The others rewrite their block. */
export const addsText = (action: string): boolean => ['ask', 'continue', 'summarize'].includes(action);

/** Null when nothing is to be sent. */
export function buildAiAssistInput({
  action,
  selectionText,
  prompt,
}: AiRequest): Omit<AiAssistInput, 'artifactId'> | null {
  const selection = selectionText === '' ? {} : { selection: selectionText };
  const custom = (customPrompt: string) => ({ action: 'custom' as const, customPrompt, ...selection });
  switch (action) {
    case 'improve_writing':
      return { action, ...selection };
    case 'summarize':
      return { action };
    case 'shorten':
      return custom('Shorten this text by ~50% while preserving meaning, tone, and key facts.');
    case 'continue':
      return {
        action: 'custom',
        customPrompt:
          'Continue writing from where this paragraph left off, in the same voice and style. Output only the continuation.',
      };
    case 'translate':
      return custom(`Translate the following text to ${prompt || 'Spanish'}. Output only the translation.`);
    case 'ask':
    case 'custom':
      return prompt.trim() === '' ? null : custom(prompt);
    default:
      return null;
  }
}
