import { resolveModelForTask, withinBudget } from '#main/models/index.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';

/** Null when there is none, or when the month's budget leaves no room for a call that nobody asked for. */
export const memoryModel = (
  workspaceId: string,
  { isPrivate = false }: { isPrivate?: boolean },
): string | null =>
  withinBudget(workspaceId)
    ? resolveModelForTask('memory_extraction', {
        workspaceId,
        modelOverride: isPrivate ? TAVRIN_PRIVATE : null,
      })
    : null;
