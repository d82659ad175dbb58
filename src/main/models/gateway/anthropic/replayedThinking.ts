import type Anthropic from '@anthropic-ai/sdk';
import { z } from 'zod';

const SignatureSchema = z.object({
  model: z.string(),
  blocks: z.array(
    z.discriminatedUnion('type', [
      z.object({ type: z.literal('thinking'), thinking: z.string(), signature: z.string() }),
      z.object({ type: z.literal('redacted_thinking'), data: z.string() }),
    ]),
  ),
});

export type ThinkingBlock = z.infer<typeof SignatureSchema>['blocks'][number];

/** The reasoning that led to a tool call travels with the call, because the model wants it back. */
export function toSignature(model: string, blocks: ThinkingBlock[]): string {
  return JSON.stringify({ model, blocks } satisfies z.infer<typeof SignatureSchema>);
}

/** Signatures of other vendors and of other models give none: they refuse each other's reasoning. */
export function thinkingFrom(signature: string | undefined, model: string): Anthropic.ContentBlockParam[] {
  if (!signature?.startsWith('{')) return [];
  try {
    const issued = SignatureSchema.parse(JSON.parse(signature));
    return issued.model === model ? issued.blocks : [];
  } catch {
    return [];
  }
}
