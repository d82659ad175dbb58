/*
 * Exposes read-only queries over a workspace's model spending. Each procedure validates its input
 * and hands it to one model function, whose result goes back unchanged. The input shapes all
 * extend the workspace one, adding either a row limit or a span of days.
 */
import { z } from 'zod';
import {
  costByRun,
  costBySession,
  costByTaskKind,
  lastTurnCost,
  spendByDay,
  spendSummary,
} from '#main/models/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { procedure, router } from './procedure.ts';

const inWorkspace = z.object({ workspaceId: z.string().default(DEFAULT_WORKSPACE_ID) });
/**
 * Whole numbers only: 0, 1001 or 2.5 fails validation before the query runs, while a missing limit
 * becomes 20.
 */
const newest = inWorkspace.extend({ limit: z.number().int().min(1).max(1000).default(20) });
const lastDays = inWorkspace.extend({ days: z.number().int().min(1).max(3660).default(30) });

/** What the workspace's model calls cost, in US dollars. */
export const costsRouter = router({
  getSummary: procedure.input(inWorkspace).query(({ input }) => spendSummary(input.workspaceId)),
  getByDateRange: procedure.input(lastDays).query(({ input }) => spendByDay(input.workspaceId, input.days)),
  getByRun: procedure.input(newest).query(({ input }) => costByRun(input.workspaceId, input.limit)),
  getBySession: procedure.input(newest).query(({ input }) => costBySession(input.workspaceId, input.limit)),
  getByTaskKind: procedure
    .input(lastDays)
    .query(({ input }) => costByTaskKind(input.workspaceId, input.days)),
  getLastTurnCost: procedure.input(inWorkspace).query(({ input }) => lastTurnCost(input.workspaceId)),
});
