import type { OpenFolder } from '#main/connections/index.ts';
import type { LoadedContextItem } from '#shared/schemas/agentEvent.ts';
import type { LaidDesk } from '../../desk/layDesk.ts';
import type { ContextBudget } from '../ContextBudget.ts';
import type { TurnMaterial } from '../material/gatherMaterial.ts';
import type { PromptRequest } from '../material/PromptRequest.ts';

/** A prompt while its layers are written. A layer that has nothing to say gives an empty text. */
export interface PromptDraft {
  readonly request: PromptRequest;
  readonly material: TurnMaterial;
  /** A prompt names no tool that is not there. */
  readonly desk: LaidDesk;
  /** What lies in the owner's folders that the agent can open files from. */
  readonly openFolders: readonly OpenFolder[];
  readonly budget: ContextBudget;
  /** What has been loaded so far, in order; the window shows it beside the answer. */
  readonly items: LoadedContextItem[];
  /** False for a text that the notes of an earlier message hold: it is not told again. */
  readonly isNew: (text: string) => boolean;
}
