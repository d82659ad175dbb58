import { isModeSentinel } from '#shared/schemas/modelModes.ts';
import { pickCompileAgentModel, type CompileHint } from './compileModel.ts';
import { pickModel } from './pickModel.ts';
import { resolveMode } from './resolveMode.ts';
import { resolveStoredModelId } from './storedModels.ts';
import { TASK_POLICY, type TaskKind } from './taskPolicy.ts';

const COMPILE_FALLBACK_MODEL = 'claude-sonnet-4-6';

export interface TaskModelContext {
  workspaceId?: string;
  /** A stored model id that the owner chose for this call. */
  modelOverride?: string | null;
  compileHint?: CompileHint;
}

/** The model for a call that no owner picks one for. Null: no model can be called, so do without the call. */
export function resolveModelForTask(kind: TaskKind, ctx: TaskModelContext = {}): string | null {
  const policy = TASK_POLICY[kind];
  switch (policy.strategy) {
    case 'tier':
      if (isModeSentinel(ctx.modelOverride)) return resolveMode(ctx.modelOverride).model;
      if (ctx.modelOverride) return resolveStoredModelId(ctx.modelOverride);
      // Work of the normal tier names none, so that it gets cheaper as the budget runs out.
      return pickModel(ctx.workspaceId, policy.tier === 'normal' ? undefined : policy.tier);
    case 'compile':
      return pickCompileAgentModel(ctx.workspaceId, ctx.compileHint) ?? COMPILE_FALLBACK_MODEL;
    case 'fixed':
      return policy.model;
    case 'in_place':
      throw new Error(
        `resolveModelForTask: '${kind}' is resolved at its call-site (agent-runtime), not via the policy resolver`,
      );
  }
}

export function resolveFixedModel(kind: TaskKind): string {
  const policy = TASK_POLICY[kind];
  if (policy.strategy === 'fixed') return policy.model;
  throw new Error(`resolveFixedModel: '${kind}' is not a fixed-model task (strategy: ${policy.strategy})`);
}

export function resolveCompileModel(ctx: TaskModelContext = {}): string {
  return resolveModelForTask('compile_repair', ctx) ?? COMPILE_FALLBACK_MODEL;
}
