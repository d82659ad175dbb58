/*
 * Reads and writes the names, avatars and answering style of the owner and the assistant as
 * separate settings, all under the default workspace whatever workspace is open. Setters trim and
 * limit the texts, then `write` stores the fields that were sent; getters fill in what is missing.
 */
import { z } from 'zod';
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import { AgentSchema } from '#shared/schemas/agent.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { procedure } from './procedure.ts';

/**
 * Trimming comes before the limit, so outer spaces do not count towards the 80, and a name of
 * spaces becomes '' and clears the stored one.
 */
const NameSchema = z.string().trim().max(80, 'The name is too long');
const AvatarSchema = z.string().trim().max(200, 'Choose a shorter text');
const OutputLengthSchema = AgentSchema.shape.outputLength;

/**
 * A missing row and a cleared one both read as ''. The assistant's name therefore falls back with
 * `||`, which catches both, where `??` would let '' through.
 */
const read = (key: string): string => getSetting(DEFAULT_WORKSPACE_ID, key) ?? '';

/** An empty text clears a value; what is left out stays. */
function write(values: Record<string, string | undefined>): { success: true } {
  for (const [key, value] of Object.entries(values)) {
    // With { avatar: '' } sent, `user_name` is undefined and is skipped, while `user_avatar` is
    // stored as ''. A truthiness test here would make clearing impossible.
    if (value !== undefined) upsertSetting(DEFAULT_WORKSPACE_ID, key, value);
  }
  return { success: true };
}

/** How the owner and the assistant appear. Neither is an account, and neither grants anything. */
export const personaProcedures = {
  getUserProfile: procedure.query(() => ({ name: read('user_name'), avatar: read('user_avatar') })),
  setUserProfile: procedure
    .input(z.object({ name: NameSchema.optional(), avatar: AvatarSchema.optional() }))
    .mutation(({ input }) => write({ user_name: input.name, user_avatar: input.avatar })),

  getAssistantPersona: procedure.query(() => ({
    name: read('assistant_name') || DEFAULT_ASSISTANT_AGENT_NAME,
    avatar: read('assistant_avatar'),
    writingStyle: read('assistant_writing_style'),
    outputLength: OutputLengthSchema.catch('standard').parse(read('assistant_output_length')),
  })),
  setAssistantPersona: procedure
    .input(
      z.object({
        name: NameSchema.optional(),
        avatar: AvatarSchema.optional(),
        writingStyle: z.string().trim().max(500, 'The writing style is too long').optional(),
        outputLength: OutputLengthSchema.optional(),
      }),
    )
    .mutation(({ input }) =>
      write({
        assistant_name: input.name,
        assistant_avatar: input.avatar,
        assistant_writing_style: input.writingStyle,
        assistant_output_length: input.outputLength,
      }),
    ),
};
