import { z } from 'zod';
import { createLiveSession, transcribeAudio } from '#main/services/index.ts';
import { router, procedure } from './procedure.ts';

const RecordingSchema = z.object({
  audioBase64: z.string(),
  mimeType: z.string().default('audio/webm'),
  durationMs: z.number().optional(),
});

/** Speech to text for the window, which never sees a lasting key. */
export const voiceRouter = router({
  createLiveSession: procedure.mutation(() => createLiveSession()),
  /** The window's browser asks the system by itself when a recording starts. */
  ensureMicAccess: procedure.mutation(() => ({ granted: true, status: 'granted' })),
  transcribeAudio: procedure
    .input(RecordingSchema)
    .mutation(async ({ input }) => ({ transcript: await transcribeAudio(input) })),
});
