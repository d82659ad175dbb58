import { z } from 'zod';
import { resolveManagedWebSearch } from '#main/connections/index.ts';
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { isManagedRouteAvailable, monthlyBudget } from '#main/models/index.ts';
import { selectableChatModels } from '#shared/schemas/modelCatalog.ts';
import { procedure } from './procedure.ts';

const inWorkspace = procedure.input(z.object({ workspaceId: z.string() }));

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

  /** For which providers the account service lends its own key. */
  getManagedCredentialAvailability: procedure.query(async () => ({
    anthropic: isManaged('anthropic'),
    openai: isManaged('openai'),
    google: isManaged('google'),
    tavily: Boolean(await resolveManagedWebSearch()),
  })),
};
