/*
 * Validates the owner's feedback and passes it on, and tells whether sending is possible.
 */
import { z } from 'zod';
import { canSendFeedback, submitFeedback } from '#main/services/index.ts';
import { router, procedure } from './procedure.ts';

const FeedbackSchema = z.object({
  category: z.string().default('other'),
  email: z.email().optional(),
  message: z.string().min(1).max(5000),
});

export const feedbackRouter = router({
  canSend: procedure.query(canSendFeedback),
  submit: procedure.input(FeedbackSchema).mutation(async ({ input }) => {
    // Awaited so that a failed submission rejects the call instead of answering success.
    await submitFeedback(input);
    return { success: true };
  }),
});
