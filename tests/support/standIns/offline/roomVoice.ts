import type { ModelRequest } from '../modelStandIns.ts';

/** Rewords a room's moment as it stands. Nothing for other questions. */
export const answerInRoomVoice = ({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined =>
  /\n\nCurrent template rendering:\n(.+)\n\nMoment type: \w+$/s.exec(prompt)?.[1];
