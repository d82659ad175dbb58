import { z } from 'zod';
import { hostOfUrl } from '../webHosts.ts';

const RecipeLocatorSchema = z.object({
  by: z.enum(['role', 'label', 'placeholder', 'text', 'testid']),
  role: z.string().optional(),
  /** For a role, the accessible name. */
  value: z.string(),
});
export type RecipeLocator = z.infer<typeof RecipeLocatorSchema>;

/** One action that is repeated without a model. */
export const RecipeStepSchema = z.discriminatedUnion('op', [
  z.object({ op: z.literal('goto'), url: z.string() }),
  z.object({ op: z.literal('click'), locator: RecipeLocatorSchema }),
  z.object({ op: z.literal('fill'), locator: RecipeLocatorSchema, value: z.string().optional() }),
  /** Its value is a list of texts, as JSON. */
  z.object({ op: z.literal('select'), locator: RecipeLocatorSchema, value: z.string().optional() }),
  z.object({ op: z.literal('press'), value: z.string() }),
]);
export type RecipeStep = z.infer<typeof RecipeStepSchema>;

export const RecipeCheckpointSchema = z.object({
  afterStep: z.int().nonnegative(),
  url: z.string(),
  hash: z.string(),
});
export type RecipeCheckpoint = z.infer<typeof RecipeCheckpointSchema>;

/** What a run did in the browser, from which its recipe is built. */
export type RecipeLogEntry =
  | {
      kind: 'action';
      /** Null when they could not be read. */
      steps: RecipeStep[] | null;
      /** It ran without approval and did not fail. */
      auto: boolean;
      /** It typed a saved secret. */
      sensitive: boolean;
      pageUrl: string | null;
      textHash: string | null;
    }
  | { kind: 'hand_off'; continued: boolean };

export interface PolicyCall {
  tool: string;
  args: Record<string, unknown>;
  lastTypedElement?: string;
}

/** Throws when the value is no list of texts. */
export const selectedValues = (value = '[]'): string[] => z.array(z.string()).parse(JSON.parse(value));

/** The call that a step stands for, so that the policy judges it as it judges an agent's. */
export function stepToPolicyCall(step: RecipeStep, previous?: RecipeStep): PolicyCall {
  switch (step.op) {
    case 'goto':
      return { tool: 'browser_navigate', args: { url: step.url } };
    case 'click':
      return { tool: 'browser_click', args: { element: step.locator.value } };
    case 'fill':
      return { tool: 'browser_type', args: { element: step.locator.value, text: step.value } };
    case 'select':
      return {
        tool: 'browser_select_option',
        args: { element: step.locator.value, values: selectedValues(step.value) },
      };
    case 'press':
      return {
        tool: 'browser_press_key',
        args: { key: step.value },
        ...(previous?.op === 'fill' && { lastTypedElement: previous.locator.value }),
      };
  }
}

export function describeRecipeStep(step: RecipeStep): string {
  switch (step.op) {
    case 'goto':
      return `Opened ${hostOfUrl(step.url) ?? step.url}`;
    case 'click':
      return `Clicked "${step.locator.value}"`;
    case 'fill':
      return `Typed into "${step.locator.value}"`;
    case 'select':
      return `Chose an option in "${step.locator.value}"`;
    case 'press':
      return `Pressed ${step.value}`;
  }
}

/** Tells whether a page reads as before. Saved recipes hold its results, so it must not change. */
export function hashPageText(text: string): string {
  let low = 0x811c9dc5;
  let high = text.length;
  for (let i = 0; i < text.length; i++) {
    low = Math.imul(low ^ text.charCodeAt(i), 0x9e3779b1);
    low ^= low >>> 15;
    high = Math.imul(high ^ low, 0x85ebca6b);
    high ^= high >>> 13;
  }
  return [high, low].map((half) => (half >>> 0).toString(16).padStart(8, '0')).join('');
}
