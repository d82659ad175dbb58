import { useMutation } from '@tanstack/react-query';
import { AnswerButton } from '#renderer/chat/panels/AnswerButton.tsx';
import { DynamicPanelHost } from '#renderer/chat/panels/DynamicPanelHost.tsx';
import { PanelCard } from '#renderer/chat/panels/PanelCard.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { DecisionCard, DecisionResolver } from '#shared/feed/index.ts';
import { PersonaTile } from '../conversation/PersonaTile.tsx';
import { RoomRow } from '../conversation/RoomRow.tsx';
import { useRoom } from '../screen/roomContext.ts';
import { WAITING_CARD_ATTR } from './RoomWaitingJump.tsx';

const origin = 'room';

/** A run waits for the owner. Its question is drawn by the panel that a chat would show, so he sees all that he approves. */
export function GateRow({ card, itemId, at }: { card: DecisionCard; itemId: string; at: string }) {
  const { program, refresh } = useRoom();
  const utils = api.useUtils();
  const { runs } = utils.client;
  const { mutate, isPending } = useMutation({
    async mutationFn(resolves: DecisionResolver) {
      if (resolves.via === 'runs.approve') await runs.approve.mutate({ ...resolves, origin });
      if (resolves.via === 'runs.advanceStep') await runs.advanceStep.mutate({ ...resolves, origin });
      if (resolves.via === 'runs.provideInput') await runs.provideInput.mutate({ ...resolves, origin });
    },
    onError: toastError,
    onSettled: () => Promise.all([utils.home.decisionStack.invalidate(), refresh()]),
  });
  const { panel } = card;
  const answer = (result: object) => {
    if (panel && !isPending)
      mutate({
        via: 'runs.provideInput',
        runId: card.source.id,
        inputId: panel.inputId,
        answer: JSON.stringify(result),
      });
  };
  const speaker = card.teammate?.name ?? card.agentName ?? 'Coordinator';
  return (
    <RoomRow
      speaker={speaker}
      at={at}
      tile={<PersonaTile personas={program.personas} name={speaker} />}
      tabIndex={-1}
      className="-outline-offset-2"
      {...{ [WAITING_CARD_ATTR]: itemId }}
    >
      <fieldset disabled={isPending} className="mt-1.5 min-w-0">
        {panel ? (
          <DynamicPanelHost
            {...panel}
            scope="run"
            onSubmit={answer}
            onCancel={() => answer({ _cancelled: true })}
          />
        ) : (
          <PanelCard
            flag="Approval"
            eyebrow={card.meta}
            title={card.title}
            actions={card.actions.map(({ id, label, tone, resolves }) => (
              <AnswerButton
                key={id}
                variant={tone === 'primary' ? 'go' : 'outline'}
                onClick={() => mutate(resolves)}
              >
                {label}
              </AnswerButton>
            ))}
          >
            {card.what && <p className="wrap-anywhere whitespace-pre-line text-ink-2">{card.what}</p>}
          </PanelCard>
        )}
      </fieldset>
    </RoomRow>
  );
}
