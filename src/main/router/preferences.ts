/*
 * Stores a workspace's default model and monthly budget as text settings, switches built-in tools
 * without naming a workspace, and tells for which providers a managed key is available. A null
 * choice is written as '': the model then reads back as null through `||`. A budget of 25 is
 * stored as '25', and 0 is refused because the number must be positive.
 */
import { z } from 'zod';
import { resolveManagedWebSearch } from '#main/connections/index.ts';
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { isManagedRouteAvailable, monthlyBudget } from '#main/models/index.ts';
import { disabledBuiltInTools, setBuiltInToolEnabled } from '#main/runtime/index.ts';
import { BUILT_IN_TOOL_CATALOG } from '#shared/builtInToolCatalog.ts';
import { selectableChatModels } from '#shared/schemas/modelCatalog.ts';
import { procedure } from './procedure.ts';

const inWorkspace = procedure.input(z.object({ workspaceId: z.string() }));

/**
 * Contextual tools are left out of the choices, so a request to switch one fails validation and
 * never reaches `setBuiltInToolEnabled`.
 */
const switchableTool = z.enum(BUILT_IN_TOOL_CATALOG.filter((tool) => !tool.contextual).map(({ id }) => id));

/**
 * Both conditions must hold: the managed route is available and at least one selectable model of
 * this provider is marked managed. Web search has no such model, so `tavily` is resolved
 * separately.
 */
const isManaged = (provider: string): boolean =>
  isManagedRouteAvailable() &&
  selectableChatModels().some((model) => model.provider === provider && model.managed);

/** What the owner sets on the settings page. A choice that is taken back is stored as an empty text, so it is audited. */
export const preferenceProcedures = {
  getPreferences: inWorkspace.query(({ input: { workspaceId } }) => ({
    defaultModel: getSetting(workspaceId, 'default_model') || null,
    monthlyBudgetUsd: monthlyBudget(workspaceId),
  })),
  setDefaultModel: inWorkspace
    .input(z.object({ model: z.string().nullable() }))
    .mutation(({ input }) => upsertSetting(input.workspaceId, 'default_model', input.model ?? '')),
  setMonthlyBudget: inWorkspace
    .input(z.object({ usd: z.number().positive().nullable() }))
    .mutation(({ input }) => upsertSetting(input.workspaceId, 'monthly_budget_usd', String(input.usd ?? ''))),

  getDisabledBuiltInTools: procedure.query(() => disabledBuiltInTools()),
  setBuiltInToolEnabled: procedure
    .input(z.object({ toolId: switchableTool, enabled: z.boolean() }))
    .mutation(({ input }) => setBuiltInToolEnabled(input.toolId, input.enabled)),

  /** For which providers the account service lends its own key. */
  getManagedCredentialAvailability: procedure.query(async () => ({
    anthropic: isManaged('anthropic'),
    openai: isManaged('openai'),
    google: isManaged('google'),
    tavily: Boolean(await resolveManagedWebSearch()),
  })),
};
