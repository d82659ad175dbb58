import type { LoadedContextItem } from '#shared/schemas/agentEvent.ts';
import type { ContextBudget } from '../ContextBudget.ts';
import type { TurnMaterial } from '../material/gatherMaterial.ts';
import type { PromptRequest } from '../material/PromptRequest.ts';

/** A prompt while its layers are written. A layer that has nothing to say gives an empty text. */
export interface PromptDraft {
  readonly request: PromptRequest;
  readonly material: TurnMaterial;
  readonly budget: ContextBudget;
  /** What has been loaded so far, in order; the window shows it beside the answer. */
  readonly items: LoadedContextItem[];
}
