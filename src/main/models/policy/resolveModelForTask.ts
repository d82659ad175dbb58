import { getCatalogEntry } from '#shared/schemas/modelCatalog.ts';
import { GLM_5_3, isModeSentinel, type ModelMode, TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { pickCompileAgentModel, type CompileHint } from './compileModel.ts';
import { pickModel } from './pickModel.ts';
import { TASK_POLICY, type TaskKind } from './taskPolicy.ts';

const COMPILE_FALLBACK_MODEL = 'claude-sonnet-4-6';

/** The vendors' names for one release of a model, or for its newest one. */
const RELEASE = /-(?:latest|\d{8}|\d{4}-\d{2}-\d{2})$/;

/** Older models that the catalog does not list and that think before they answer. */
const THINKING_FAMILIES = ['claude-opus-4', 'claude-sonnet-4', 'claude-3-7-sonnet'];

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

/** The catalog's id for a stored model id, which may name a release. */
export function resolveStoredModelId(id: string): string {
  const current = id.replace(/^models\//, '').replace(RELEASE, '');
  return !getCatalogEntry(id) && getCatalogEntry(current) ? current : id;
}

export function modelSupportsThinking(model: string): boolean {
  return (
    getCatalogEntry(model)?.capabilities.thinking ??
    THINKING_FAMILIES.some((family) => model.startsWith(family))
  );
}

const isFireworksModel = (model: string): boolean => getCatalogEntry(model)?.provider === 'fireworks';

/** The model behind a mode. A private turn fails rather than go to another host. */
export function resolveMode(sentinel: ModelMode): { model: string; private: boolean } {
  if (sentinel !== TAVRIN_PRIVATE) return { model: GLM_5_3, private: false };
  if (!isFireworksModel(GLM_5_3)) {
    throw new Error('Tavrin Private resolved to a non-Fireworks model — refusing to route (fail-closed).');
  }
  return { model: GLM_5_3, private: true };
}

export function resolveFixedModel(kind: TaskKind): string {
  const policy = TASK_POLICY[kind];
  if (policy.strategy === 'fixed') return policy.model;
  throw new Error(`resolveFixedModel: '${kind}' is not a fixed-model task (strategy: ${policy.strategy})`);
}

export function resolveCompileModel(ctx: TaskModelContext = {}): string {
  return resolveModelForTask('compile_repair', ctx) ?? COMPILE_FALLBACK_MODEL;
}
