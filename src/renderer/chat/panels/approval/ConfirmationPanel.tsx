import { CircleCheck, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Letter } from '#renderer/ui/Letter.tsx';
import { MarkdownContent } from '../../markdown/MarkdownContent.tsx';
import { textOf } from '#shared/isRecord.ts';
import { AnswerButton } from '../AnswerButton.tsx';
import { ChangesHint, PanelCard } from '../PanelCard.tsx';
import type { PanelProps } from '../panelProps.ts';
import { ToldSince } from '../ToldSince.tsx';
import { WrittenEarlier } from '../WrittenEarlier.tsx';
import { replyToSend, type ReplyToSend } from './replyToSend.ts';
import { Addresses } from './ReadValue.tsx';

const given = (value: unknown, otherwise: string): string => (typeof value === 'string' ? value : otherwise);

/** What is asked after a longer text stands above it: at its end it would lie under the answers. */
const ASKED_AT_END = /^(?<told>[^]*\S)\s*\n\n(?<asked>[^\n]{1,120}\?)\s*$/;

/** One act that the owner says yes or no to. */
export function ConfirmationPanel({ props, variant, onSubmit, onCancel, scope }: PanelProps) {
  const isDestructive = props.destructive === true;
  const isLiteral = props.plainText === true;
  const whole = given(props.description, given(props.question, ''));
  const reply = isLiteral ? replyToSend(whole) : undefined;
  const isSplit = !isLiteral && props.title === undefined;
  const { told: text = whole, asked = 'Confirm' } = (isSplit && ASKED_AT_END.exec(whole)?.groups) || {};
  // A question of one line needs no other title.
  const isTitle =
    props.title === undefined &&
    !reply &&
    text === whole &&
    text !== '' &&
    text.length <= 120 &&
    !text.includes('\n');
  const title = given(props.title, reply?.question ?? (isTitle ? text : asked));
  const confirmLabel = given(props.confirmLabel, reply ? 'Send email' : 'Confirm');
  const cancelLabel = given(props.cancelLabel, reply ? 'Not now' : 'Cancel');

  let body: ReactNode = null;
  if (reply) body = <ReplyBody reply={reply} writtenAt={textOf(props.writtenAt)} />;
  else if (isTitle) body = null;
  else if (text && isLiteral) body = <Letter>{text}</Letter>;
  else if (text) body = <MarkdownContent content={text} className="text-body" />;
  return (
    <PanelCard
      flag="Approval"
      variant={variant}
      {...(reply && { tone: 'needs', eyebrow: 'Going out through Gmail' })}
      icon={
        isDestructive ? (
          <TriangleAlert className="text-failed-ink" />
        ) : (
          <CircleCheck className="text-done-ink" />
        )
      }
      title={title}
      actions={
        <>
          <AnswerButton
            variant={isDestructive ? 'danger' : 'go'}
            onClick={() => onSubmit({ confirmed: true })}
          >
            {confirmLabel}
          </AnswerButton>
          <AnswerButton onClick={onCancel}>{cancelLabel}</AnswerButton>
        </>
      }
      hint={!isDestructive && scope !== 'run' && <ChangesHint cancelLabel={cancelLabel} />}
    >
      {body}
    </PanelCard>
  );
}

/** Who gets it, the exact words, and what sending them does. */
const ReplyBody = ({
  reply: { facts, words, note },
  writtenAt,
}: {
  reply: ReplyToSend;
  writtenAt: string | undefined;
}) => (
  <div className="grid gap-x-7 gap-y-4 @3xl:grid-cols-[minmax(0,1fr)_17rem]">
    <div className="min-w-0 space-y-3">
      <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1">
        {facts.map(([label, value]) => (
          <div key={label} className="contents">
            <dt className="text-ink-3">{label}</dt>
            <dd>
              <Addresses text={value} />
            </dd>
          </div>
        ))}
      </dl>
      <WrittenEarlier at={writtenAt} />
      <ToldSince written={writtenAt} message={words} />
      <Letter label="The exact words">{words}</Letter>
    </div>
    <aside className="space-y-1">
      <h4 className="font-semibold">What happens next</h4>
      <p>Gmail sends it right away. It cannot be called back.</p>
      <p className="text-small text-ink-2">{note}</p>
    </aside>
  </div>
);
