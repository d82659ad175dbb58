/*
 * Procedures for setting up a room's email intake, checking it, and managing who may write to it.
 * A change first does its work in the email module, then wakes the channel, and last reads the
 * combined status that the client gets back. Changes to senders share one helper that finds the
 * channel first. The procedures are exported as a plain object, not as a router, so that another
 * router can include them.
 */
import { z } from 'zod';
import {
  configureEmailChannel,
  emailChannelConfigSchema,
  emailChannelLink,
  emailChannelStatus,
  emailIntakeSendersView,
  getEmailChannel,
  inviteChannelSender,
  probeEmailChannel,
  relinkEmailChannel,
  removeChannelSender,
  resendChannelInvite,
  roomTakesEmail,
  sendersChannel,
  setChannelSenderRole,
  setEmailChannelEnabled,
  wakeEmailChannel,
  type EmailChannel,
} from '#main/email/index.ts';
import { procedure } from './procedure.ts';

const room = z.object({ workspaceId: z.string(), programId: z.string() });
const sender = room.extend({ senderId: z.string() });
const role = z.enum(['sender', 'approver']);

type Room = z.infer<typeof room>;

/**
 * A channel can be passed here too, since it carries both ids. On a shared key the later spread
 * wins, so the senders' view overrides the channel's status.
 */
const statusOf = ({ workspaceId, programId }: Room) => ({
  supported: roomTakesEmail(workspaceId, programId),
  ...emailChannelStatus(workspaceId, programId),
  ...emailIntakeSendersView(workspaceId, programId),
});

/** The owner should not wait for the poll to see a change take effect. */
function changed(channel: EmailChannel) {
  // Runs only once the change has succeeded: a throw in the change reaches the client and nothing
  // is woken.
  wakeEmailChannel(channel.id);
  return statusOf(channel);
}

function changeSenders({ workspaceId, programId }: Room, change: (channel: EmailChannel) => unknown) {
  // Looked up before the change, so a throw here leaves the list of senders untouched.
  const channel = sendersChannel(workspaceId, programId);
  // The result is neither awaited nor returned, so a change has to finish synchronously for the
  // status below to include it.
  change(channel);
  return changed(channel);
}

/** A room's address for mail. Each change answers the status after it. */
export const emailIntakeProcedures = {
  emailIntakeStatus: procedure.input(room).query(({ input }) => statusOf(input)),

  emailIntakeLink: procedure.input(room).query(({ input }) => {
    // A room without a channel answers null, which the client can tell from a channel whose link
    // has a problem.
    const channel = getEmailChannel(input.workspaceId, input.programId);
    return channel ? { link: emailChannelLink(channel) } : null;
  }),

  probeEmailIntake: procedure
    .input(room)
    .query(({ input }) => probeEmailChannel(input.workspaceId, input.programId)),

  configureEmailIntake: procedure
    .input(emailChannelConfigSchema)
    .mutation(async ({ input }) => changed(await configureEmailChannel(input))),

  setEmailIntakeEnabled: procedure
    .input(room.extend({ enabled: z.boolean() }))
    .mutation(({ input }) =>
      changed(setEmailChannelEnabled(input.workspaceId, input.programId, input.enabled)),
    ),

  relinkEmailIntake: procedure
    .input(room)
    .mutation(async ({ input }) => changed(await relinkEmailChannel(input.workspaceId, input.programId))),

  inviteEmailSender: procedure
    .input(room.extend({ address: z.string(), role }))
    .mutation(({ input }) =>
      changeSenders(input, (channel) => inviteChannelSender(channel, input.address, input.role)),
    ),

  resendEmailSenderInvite: procedure
    .input(sender)
    .mutation(({ input }) => changeSenders(input, (channel) => resendChannelInvite(channel, input.senderId))),

  setEmailSenderRole: procedure
    .input(sender.extend({ role }))
    .mutation(({ input }) =>
      changeSenders(input, (channel) => setChannelSenderRole(channel, input.senderId, input.role)),
    ),

  removeEmailSender: procedure
    .input(sender)
    .mutation(({ input }) => changeSenders(input, (channel) => removeChannelSender(channel, input.senderId))),
};
