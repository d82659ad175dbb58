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
import { serviceProcedure } from '../serviceProcedure.ts';

const ofWorkspace = serviceProcedure.input(z.object({ workspaceId: z.string() }));
const ofColleague = ofWorkspace.input(z.object({ colleagueId: z.string() }));

/** Setting up the e-mail pilot, its people and its mail. */
export const emailPilotProcedures = {
  emailPilotStatus: ofWorkspace.query(({ input }) => pilotStatus(input.workspaceId)),
  emailPilotMailLog: ofWorkspace.query(({ input }) => pilotMailLog(input.workspaceId)),
  configureEmailPilot: serviceProcedure
    .input(pilotConfigSchema)
    .mutation(({ input }) => configurePilot(input)),
  requestEmailPilotVerification: ofWorkspace.mutation(({ input }) =>
    requestPilotVerification(input.workspaceId),
  ),
  verifyEmailPilot: ofWorkspace
    .input(z.object({ code: z.string().max(200) }))
    .mutation(({ input }) => verifyPilot(input.workspaceId, input.code)),
  setEmailPilotEnabled: ofWorkspace.input(z.object({ enabled: z.boolean() })).mutation(({ input }) => {
    setPilotEnabled(input.workspaceId, input.enabled);
    wakeEmailPilotWorker();
  }),
  addEmailPilotColleague: ofWorkspace.input(colleagueInput).mutation(async ({ input }) => {
    const { id } = await addColleague(input.workspaceId, input);
    return { id };
  }),
  resendEmailPilotColleagueVerification: ofColleague.mutation(({ input }) =>
    resendColleagueVerification(input.workspaceId, input.colleagueId),
  ),
  removeEmailPilotColleague: ofColleague.mutation(({ input }) =>
    removeColleague(input.workspaceId, input.colleagueId),
  ),
  resendEmailPilotDelivery: ofWorkspace
    .input(z.object({ deliveryId: z.string() }))
    .mutation(({ input }) => resendPilotDelivery(input.workspaceId, input.deliveryId)),
  processHeldEmailPilotReply: ofWorkspace
    .input(z.object({ messageId: z.string() }))
    .mutation(({ input }) => processHeldPilotMessage(input.workspaceId, input.messageId)),
  retryEmailPilotReply: ofWorkspace
    .input(z.object({ messageId: z.string() }))
    .mutation(({ input }) => retryPilotReply(input.workspaceId, input.messageId)),
  retryEmailPilotTask: ofWorkspace
    .input(z.object({ taskId: z.string() }))
    .mutation(({ input }) => retryPilotTask(input.workspaceId, input.taskId)),
  previewEmailPilotDigest: ofWorkspace.query(({ input }) => previewPilotDigest(input.workspaceId)),
  sentEmailPilotMail: ofWorkspace
    .input(z.object({ deliveryId: z.string() }))
    .query(({ input }) => sentPilotEmail(input.workspaceId, input.deliveryId)),
  sendEmailPilotFormatPreview: ofWorkspace.mutation(({ input }) => sendFormatPreview(input.workspaceId)),
};
