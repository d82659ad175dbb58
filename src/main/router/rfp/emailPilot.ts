/*
 * Exposes the e-mail pilot to the client: its settings and verification, its colleagues, and its
 * deliveries, replies and tasks. Nearly all procedures take the workspace id from inWorkspace and
 * pass it on with at most one further id or value; configuring takes the pilot's own shared schema
 * instead. The work and its rules lie in the pilot functions, and only switching the pilot on or
 * off takes two steps here.
 */
import { z } from 'zod';
import {
  addColleague,
  configurePilot,
  pilotMailLog,
  pilotStatus,
  previewPilotDigest,
  processHeldPilotMessage,
  removeColleague,
  requestPilotVerification,
  resendColleagueVerification,
  resendPilotDelivery,
  retryPilotReply,
  retryPilotTask,
  sendFormatPreview,
  sentPilotEmail,
  setPilotEnabled,
  verifyPilot,
  wakeEmailPilotWorker,
} from '#main/programs/rfp/index.ts';
import { colleagueInput, pilotConfigSchema } from '#shared/rfp/index.ts';
import { inWorkspace, procedure } from '../procedure.ts';

/**
 * Both procedures built on this pass the workspace along with the colleague id, so the pilot
 * functions can look for the colleague within that workspace.
 */
const ofColleague = inWorkspace.input(z.object({ colleagueId: z.string() }));

/** Setting up the e-mail pilot, its people and its mail. */
export const emailPilotProcedures = {
  emailPilotStatus: inWorkspace.query(({ input }) => pilotStatus(input.workspaceId)),
  emailPilotMailLog: inWorkspace.query(({ input }) => pilotMailLog(input.workspaceId)),
  configureEmailPilot: procedure.input(pilotConfigSchema).mutation(({ input }) => configurePilot(input)),
  requestEmailPilotVerification: inWorkspace.mutation(({ input }) =>
    requestPilotVerification(input.workspaceId),
  ),
  verifyEmailPilot: inWorkspace
    .input(z.object({ code: z.string().max(200) }))
    .mutation(({ input }) => verifyPilot(input.workspaceId, input.code)),
  setEmailPilotEnabled: inWorkspace.input(z.object({ enabled: z.boolean() })).mutation(({ input }) => {
    // The setting has to be changed before the worker is woken, or the worker could look at the
    // old one. If this throws, the worker is not woken.
    setPilotEnabled(input.workspaceId, input.enabled);
    // Runs for switching off as well as on, so the worker gets a wake-up after either change. The
    // mutation itself returns nothing.
    wakeEmailPilotWorker();
  }),
  addEmailPilotColleague: inWorkspace.input(colleagueInput).mutation(async ({ input }) => {
    // Only the id is taken from the result; whatever else addColleague may return stays in the
    // main process.
    const { id } = await addColleague(input.workspaceId, input);
    return { id };
  }),
  resendEmailPilotColleagueVerification: ofColleague.mutation(({ input }) =>
    resendColleagueVerification(input.workspaceId, input.colleagueId),
  ),
  removeEmailPilotColleague: ofColleague.mutation(({ input }) =>
    removeColleague(input.workspaceId, input.colleagueId),
  ),
  resendEmailPilotDelivery: inWorkspace
    .input(z.object({ deliveryId: z.string() }))
    .mutation(({ input }) => resendPilotDelivery(input.workspaceId, input.deliveryId)),
  processHeldEmailPilotReply: inWorkspace
    .input(z.object({ messageId: z.string() }))
    .mutation(({ input }) => processHeldPilotMessage(input.workspaceId, input.messageId)),
  retryEmailPilotReply: inWorkspace
    .input(z.object({ messageId: z.string() }))
    .mutation(({ input }) => retryPilotReply(input.workspaceId, input.messageId)),
  retryEmailPilotTask: inWorkspace
    .input(z.object({ taskId: z.string() }))
    .mutation(({ input }) => retryPilotTask(input.workspaceId, input.taskId)),
  previewEmailPilotDigest: inWorkspace.query(({ input }) => previewPilotDigest(input.workspaceId)),
  sentEmailPilotMail: inWorkspace
    .input(z.object({ deliveryId: z.string() }))
    .query(({ input }) => sentPilotEmail(input.workspaceId, input.deliveryId)),
  sendEmailPilotFormatPreview: inWorkspace.mutation(({ input }) => sendFormatPreview(input.workspaceId)),
};
