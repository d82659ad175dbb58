import { takesSentence } from '#renderer/chat/session/usePanels.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import type { RoomKey } from '#renderer/shell/unsentWork.ts';

/** The question of the room's work that a sentence answers, with the way to answer it. */
export function useOpenQuestion({ workspaceId, programId }: RoomKey, isWaiting: boolean) {
  const { client, home } = api.useUtils();
  const input = { workspaceId, surface: 'program' as const, cap: 50 };
  // The conversation shows the questions, and keeps them new.
  const stack = api.home.decisionStack.useQuery(input, { enabled: isWaiting }).data;
  const card = stack?.cards.find(
    (one) => one.programId === programId && one.panel !== undefined && takesSentence(one.panel),
  );
  const { panel } = card ?? {};
  if (!isWaiting || !card || !panel) return undefined;
  return async (answer: string) => {
    await client.runs.provideInput.mutate({
      runId: card.source.id,
      inputId: panel.inputId,
      answer: JSON.stringify({ answer }),
      origin: 'room',
    });
    await home.decisionStack.invalidate();
  };
}
