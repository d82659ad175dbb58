/*
 * Tells the lead which setup answers a room's packs still lack, and saves the ones that the owner
 * gives in a message. Both parts rest on one list, read afresh from the packs that contribute to
 * the program. One turns it into lines of text that name each setting; the other is a tool that
 * takes such a name back, finds its pack and stores the new value there.
 */
import { z } from 'zod';
import { readPackSetupInputs, saveSetupInput } from '#main/packs/index.ts';
import { defineTool, type ToolDefinition } from '#main/tools/index.ts';
import type { ProgramDefinition } from '#shared/rooms/index.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { ownersMessage } from '../workspace/workspaceTools.ts';

/**
 * Each input is tagged with its pack, since saving needs the pack's id as well as the name.
 */
const answersOf = (workspaceId: string, { contributingPackIds }: ProgramDefinition) =>
  contributingPackIds.flatMap((packId) =>
    readPackSetupInputs(workspaceId, packId).map((input) => ({ ...input, packId })),
  );

/** What the owner has answered already, and each run of the room's workflows goes by. */
export const packAnswerLines = (workspaceId: string, program: ProgramDefinition): string[] =>
  answersOf(workspaceId, program).map(({ inputName, label, value }) =>
    value === null
      ? `- ${label}: not told yet. A card in the room asks for it, so do not ask too (if they tell you instead: save_setup_answer, name "${inputName}")`
      : `- ${label}: ${JSON.stringify(value)}, told by the owner: do not ask again (to change it: save_setup_answer, name "${inputName}")`,
  );

export const saveSetupAnswerTool: ToolDefinition = defineTool({
  name: 'save_setup_answer',
  description:
    "Save what the owner has told you for one of this room's settings, such as the stocks to follow. It takes the place of the whole earlier answer, and every later run goes by it.",
  input: z.object({
    name: z.string().describe('As the Room setup block has it'),
    value: z.string().describe('The whole new answer'),
  }),
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  riskLevel: 'low',
  mockResponse: { saved: 'AAPL, VOO' },
  async run({ name, value }, { workspaceId, task }) {
    const program = localProgramDefinition(workspaceId, task.roomScope?.programId ?? '');
    if (!program || ownersMessage(workspaceId, task) === undefined)
      return { error: 'Only the owner can change this, in a message to this room.' };
    // If two packs use the same name, the one that comes first in `contributingPackIds` gets the
    // answer.
    const answer = answersOf(workspaceId, program).find(({ inputName }) => inputName === name);
    if (!answer) return { error: `This room has no setting ${JSON.stringify(name)}.` };
    // A failed save reaches the lead as text instead of a thrown error. `saved` is what
    // saveSetupInput returns, not the value that the lead sent in.
    try {
      return {
        saved: (await saveSetupInput({ workspaceId, packId: answer.packId, inputName: name, value })).value,
      };
    } catch (err) {
      return { error: err instanceof Error ? err.message : String(err) };
    }
  },
});
