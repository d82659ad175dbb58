/*
 * Draws the set-up cards that belong to one reply of a room. SetupCardsOfRequest takes the
 * request's items and the sending functions from the room context; RoomSetupCards drops the items
 * that should not be seen and picks a card by kind. Question cards answer by sending text into the
 * room, while the other kinds get the workspace and program ids to work with.
 */
import { Check } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import {
  toggleRoomSetupChoice,
  type ProgramRoomRequest,
  type RoomSetupItem,
  type RoomSetupItemOf,
} from '#shared/rooms/index.ts';
import { useRoom } from '../screen/roomContext.ts';
import { ConnectionCard } from './ConnectionCard.tsx';
import { FactsCard } from './FactsCard.tsx';
import { SettingsCard } from './SettingsCard.tsx';
import { SettledLine, SetupCard } from './SetupCard.tsx';

interface Answering {
  onAnswer: (text: string) => void;
  answerDisabled: boolean;
}

/**
 * Has three forms while open: no options points to the message box, a single choice sends on the
 * click, and several choices are gathered until Send.
 */
function QuestionCard({ item, onAnswer, answerDisabled }: Answering & { item: RoomSetupItemOf<'question'> }) {
  const [selected, setSelected] = useState<string[]>([]);
  const { question, options, multiple } = item.payload;
  if (item.state !== 'open') return <SettledLine text={question} />;
  if (options.length === 0)
    return <SetupCard flag="Question" title={question} subtitle="Answer in the message box below." />;
  // A question marked multiple but with one option is treated as a single choice, since there is
  // nothing to combine.
  const takesSeveral = multiple === true && options.length > 1;
  return (
    <SetupCard
      flag="Question"
      title={question}
      subtitle={takesSeveral ? 'Pick all that apply, then send.' : undefined}
      actions={
        takesSeveral && (
          <>
            <Button
              variant="accent"
              size="sm"
              disabled={answerDisabled || selected.length === 0}
              onClick={() => onAnswer(selected.join(', '))}
            >
              Send
            </Button>
            <span className="text-small text-ink-2">
              {selected.length > 0 ? `${selected.length} selected` : 'Or type your own answer below.'}
            </span>
          </>
        )
      }
    >
      <div className="flex flex-wrap gap-2">
        {options.map((option) => {
          // Stays false for a single choice, because that path sends the option and leaves
          // `selected` empty.
          const isOn = selected.includes(option);
          return (
            <Button
              key={option}
              size="sm"
              disabled={answerDisabled}
              aria-pressed={takesSeveral ? isOn : undefined}
              className={cn(
                'h-auto min-h-7 max-w-full py-1 text-left leading-snug whitespace-normal',
                isOn && 'border-accent bg-selected',
              )}
              onClick={() =>
                takesSeveral
                  ? setSelected(toggleRoomSetupChoice(selected, option, options))
                  : onAnswer(option)
              }
            >
              {isOn && <Check aria-hidden />}
              {option}
            </Button>
          );
        })}
      </div>
    </SetupCard>
  );
}

/**
 * The inherited answering props reach question cards alone; onChangeSomething goes to the settings
 * card.
 */
interface RoomSetupCardsProps extends Answering {
  items: readonly RoomSetupItem[];
  workspaceId: string;
  programId: string;
  /** The owner wants to say what should be different. */
  onChangeSomething: () => void;
}

/** A settled connection leaves no card: its receipt is the room's next turn. */
const isShown = ({ kind, state }: RoomSetupItem): boolean =>
  kind === 'connection' ? state === 'open' : state !== 'superseded';

export function RoomSetupCards({
  items,
  workspaceId,
  programId,
  onChangeSomething,
  ...answering
}: RoomSetupCardsProps) {
  const shown = items.filter(isShown);
  // Returning null avoids an empty wrapper, whose top margin would leave a gap under the reply.
  if (shown.length === 0) return null;
  const room = { workspaceId, programId };
  return (
    <div className="mt-2 space-y-2">
      {shown.map((item) => {
        if (item.kind === 'question') return <QuestionCard key={item.id} item={item} {...answering} />;
        if (item.kind === 'connection') return <ConnectionCard key={item.id} item={item} {...room} />;
        if (item.kind === 'facts') return <FactsCard key={item.id} item={item} {...room} />;
        // Whatever was not matched above is treated as settings, so a new kind needs its own
        // branch before this line.
        return <SettingsCard key={item.id} item={item} {...room} onChangeSomething={onChangeSomething} />;
      })}
    </div>
  );
}

/** The cards under one reply on the room's screen. */
export function SetupCardsOfRequest({ request }: { request: ProgramRoomRequest }) {
  // `key` carries the workspace and program ids and is spread into the cards. Answers are blocked
  // both when the room cannot send and while a request is busy. A request without setupItems draws
  // nothing.
  const { key, sendRoomRequest, canSend, requestBusy, prefill } = useRoom();
  return (
    <RoomSetupCards
      {...key}
      items={request.setupItems ?? []}
      onAnswer={sendRoomRequest}
      answerDisabled={!canSend || requestBusy}
      onChangeSomething={() => prefill('Please change this: ')}
    />
  );
}
