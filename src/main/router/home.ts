/*
 * Backs the Home page: the stack of open decisions and its count, dismissed and snoozed cards, the
 * day's agenda, and the answers to setup cards. Everything is scoped by workspace, and the work
 * itself is done in the home and database modules. Cards are dismissed or snoozed by key, with a
 * boolean that sets or clears the mark, so repeating a call asks for the same state instead of
 * flipping it.
 */
import { z } from 'zod';
import { markSetupStep, setAppSetting } from '#main/db/index.ts';
import {
  decisionStack,
  decisionStats,
  getHomeDismissedCards,
  getHomeSnoozedCards,
  getTodayAgenda,
  recordDecision,
  setHomeCardDismissed,
  setHomeCardSnoozed,
  waitingCount,
} from '#main/home/index.ts';
import { pageTourSettingKey } from '#shared/pageTours.ts';
import { inWorkspace, router } from './procedure.ts';

/**
 * By default this accepts only UTC times ending in Z: '2026-03-04T12:00:00Z' passes, the same time
 * written with '+02:00' does not. Leaving it out is allowed.
 */
const since = z.iso.datetime().optional();
/**
 * Shared by dismissing and snoozing, so both accept the same keys, from 1 to 500 characters.
 */
const cardKey = z.string().min(1).max(500);

/** What waits for the owner. */
export const homeRouter = router({
  decisionStack: inWorkspace
    .input(
      z.object({
        since,
        surface: z.enum(['home', 'program']).default('home'),
        cap: z.int().min(1).max(200).optional(),
      }),
    )
    .query(({ input: { workspaceId, ...options } }) => decisionStack(workspaceId, options)),
  waitingCount: inWorkspace.query(({ input }) => waitingCount(input.workspaceId)),
  dismissedCards: inWorkspace.query(({ input }) => getHomeDismissedCards(input.workspaceId)),
  setCardDismissed: inWorkspace
    .input(z.object({ key: cardKey, dismissed: z.boolean() }))
    .mutation(({ input }) => setHomeCardDismissed(input.workspaceId, input.key, input.dismissed)),
  snoozedCards: inWorkspace.query(({ input }) => getHomeSnoozedCards(input.workspaceId, Date.now())),
  snoozeCard: inWorkspace
    .input(z.object({ key: cardKey, snoozed: z.boolean() }))
    .mutation(({ input }) => setHomeCardSnoozed(input.workspaceId, input.key, input.snoozed)),
  recordDecision: inWorkspace
    .input(
      z.object({
        cardId: z.string().min(1),
        cardKind: z.string().min(1),
        actionId: z.string().min(1),
        origin: z.string().min(1),
        ageAtDecisionMs: z.int().min(0).optional(),
        recommendedActionId: z.string().optional(),
      }),
    )
    .mutation(({ input }) => recordDecision(input)),
  decisionStats: inWorkspace
    .input(z.object({ since }))
    .query(({ input }) => decisionStats(input.workspaceId, input.since)),
  todayAgenda: inWorkspace.query(({ input }) => getTodayAgenda(input.workspaceId)),
  answerSetupCard: inWorkspace
    .input(
      z.object({
        step: z.string().min(1).max(40),
        outcome: z.enum(['answered', 'skipped']),
        route: z.enum(['rfp', 'inbox', 'stocks']).nullish(),
      }),
    )
    .mutation(({ input }) => {
      // That card goes by the tour's own mark.
      if (input.step === 'tour') setAppSetting(pageTourSettingKey('home'), 'true');
      // Runs for the tour as well, so that step gets two marks: the page tour's setting above and
      // its own setup step. The route may be missing or null.
      return markSetupStep(input.workspaceId, input.step, input.outcome, input.route);
    }),
});
