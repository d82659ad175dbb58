import type { ReactNode } from 'react';
import { useNavigate } from 'react-router';
import { useHomeCardExits } from '#renderer/cards/homeCardExits.tsx';
import type { PanelInputs } from '#renderer/cards/room/panel/panelInputs.ts';
import { ProgramWorkCard } from '#renderer/cards/room/ProgramWorkCard.tsx';
import { cardSendRefusal, useRoomRequestSend } from '#renderer/cards/room/roomSends.ts';
import { useModelAccess } from '#renderer/chat/session/useModelAccess.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { IN_LINE } from './homeDisplay.ts';

const REFRESH_MS = 15_000;

interface HomeRoomWorkCardProps {
  programId: string;
  /** The room's card. */
  resultId: string;
  /** Where the room shows it. */
  openHref: string;
  homeCardKey: string;
  /** Stands in its place while the room does not list the card. */
  fallback: ReactNode;
}

/** A room's card that is answered, reviewed and carried out without leaving Home. */
export function HomeRoomWorkCard({
  programId,
  resultId,
  openHref,
  homeCardKey,
  fallback,
}: HomeRoomWorkCardProps) {
  const navigate = useNavigate();
  const room = { workspaceId: useActiveProjectId(), programId };
  const { programs, home, feed } = api.useUtils();
  const { data: results } = api.programs.roomResults.useQuery(room, { refetchInterval: REFRESH_MS });
  const { data: program } = api.programs.getById.useQuery({ workspaceId: room.workspaceId, id: programId });
  const { data: queue } = api.programs.roomQueueState.useQuery(room);
  const { lacksModel } = useModelAccess();
  const sender = useRoomRequestSend();
  const result = results?.find(({ id }) => id === resultId);
  const exitItems = useHomeCardExits(homeCardKey, { title: result?.title ?? '', removable: false });
  if (!result) return fallback;

  const refresh = () => {
    for (const list of [programs.roomResults, home.decisionStack, feed.listItems]) void list.invalidate();
  };
  const sendAnswers: PanelInputs['onSendAnswers'] = async (objective, target, { answers, onRefused }) => {
    const refusal = cardSendRefusal({
      hasSession: true,
      canUseLLM: !lacksModel,
      sending: sender.pending,
      roomBusy: false,
    });
    if (refusal) {
      onRefused(refusal);
      return false;
    }
    try {
      const accepted = await sender.send({
        ...room,
        kind: 'conversation',
        objective,
        target,
        // The last line is an instruction to the agent, not the owner's words.
        ...(answers && { cardAnswers: true, displayText: objective.replace(/\n.*$/, '') }),
      });
      if (!accepted) {
        onRefused('The room did not take this request. Try again.');
        return false;
      }
      void programs.roomRequests.invalidate();
      refresh();
      return true;
    } catch (error) {
      onRefused((error instanceof Error && error.message) || 'Could not send answers. Please retry.');
      return false;
    }
  };

  return (
    <div className={IN_LINE}>
      <ProgramWorkCard
        {...room}
        alwaysOpen
        result={result}
        leadName={program?.personas[0]?.name ?? 'Assistant'}
        busy={false}
        caseQueue={queue?.adopted}
        onNext={refresh}
        onSendAnswers={sendAnswers}
        moreItems={[{ label: 'Open in room', onSelect: () => void navigate(openHref) }]}
        exitItems={exitItems}
      />
    </div>
  );
}
