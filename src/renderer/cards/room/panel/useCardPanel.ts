import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import type { CardButton, CardQuestion, RoomResult } from '#shared/rooms/index.ts';
import { gmailThreadUrl } from '#shared/sourceLinks.ts';
import { answerTo, pickedChoice, roomCardAnswerMessage, suggestedChoice } from '../answers.ts';
import { useClientRequestId } from '../roomSends.ts';
import { cardViewOf } from './cardView.ts';
import type { PanelInputs } from './panelInputs.ts';
import { useCardEdits } from './useCardEdits.ts';
import { useCardWork } from './useCardWork.ts';

/** It holds what was shown when it opened: a card that moves on meanwhile is refused, never acted on unseen. */
export type Confirmation =
  | { kind: 'send' | 'mark_read' | 'import' | 'not_posted' | 'new_import'; card: RoomResult }
  | { kind: 'proposal'; card: RoomResult; proposal: CardButton };

/** The state of a card's panel, and the operations that more than one of its controls needs. */
export function useCardPanel(host: PanelInputs) {
  const { workspaceId, programId, result } = host;
  const room = { workspaceId, programId };
  const { client } = api.useUtils();
  const edits = useCardEdits(result, room);
  const work = useCardWork(room);
  const expenseAnswerKey = useClientRequestId();
  const [typing, setTyping] = useState<ReadonlySet<string>>(new Set());
  const [answersSentAt, setAnswersSentAt] = useState<number>();
  const [noReplyAt, setNoReplyAt] = useState<number>();
  const [importCheck, setImportCheck] = useState<{ revision: number; notFound: boolean; message: string }>();
  const [confirmation, setConfirmation] = useState<Confirmation>();
  const [instructing, setInstructing] = useState(false);

  const { card, draft, revision } = edits;
  const view = cardViewOf(edits, typing, host);
  const { answers } = view;
  const address = { ...room, id: result.id };
  const onNoReply = host.rowless ? host.onNoReply : undefined;

  async function save(reviewed: boolean, asWritten?: true): Promise<RoomResult> {
    const saved = await client.programs.editRoomRecord.mutate({
      ...address,
      revision,
      draft,
      values: answers,
      reviewed,
      asWritten,
    });
    edits.markSaved(saved);
    return saved;
  }

  function setAnswer(key: string, answer: string, typed: boolean) {
    setTyping(new Set(typed ? [...typing, key] : [...typing].filter((other) => other !== key)));
    edits.change({ values: { ...edits.values, [key]: answer } });
  }

  function pickChoice(field: CardQuestion, label: string) {
    const choice = pickedChoice(field, label);
    if (onNoReply && choice?.ref?.kind === 'no_reply') return onNoReply(field.key, choice.value);
    const staysGuess = label === suggestedChoice(field)?.label && !answerTo(card.values, field.key).trim();
    setAnswer(field.key, staysGuess ? '' : label, false);
  }

  async function sendExpenseAnswers() {
    const values = Object.fromEntries(view.requiredFields.map(({ key }) => [key, answerTo(answers, key)]));
    const clientRequestId = expenseAnswerKey.idFor([result.id, revision, values]);
    const sent = await client.programs.submitRoomResultAnswers.mutate({
      ...address,
      revision,
      values,
      clientRequestId,
    });
    edits.markSaved(sent.result);
    setAnswersSentAt(sent.result.revision);
  }

  async function saveAndSendAnswers() {
    const isUnsaved = edits.dirty || view.unsavedGuesses;
    const accepted = isUnsaved ? (await save(!view.isDraft && view.issues.length === 0)).revision : revision;
    if (!host.onSendAnswers) return;
    let refusal = 'Answers were not sent. Wait for current room work to finish, then retry.';
    const taken = await host.onSendAnswers(
      roomCardAnswerMessage(card, answers),
      { kind: 'record', id: result.id, revision: accepted },
      { answers: true, onRefused: (reason) => void (refusal = reason) },
    );
    if (!taken) throw new Error(refusal);
    setAnswersSentAt(accepted);
  }

  function submitAnswers() {
    const failure = 'Could not send answers. Please retry.';
    if (view.isExpense && view.answerMode === 'send')
      return void work.run('answers', sendExpenseAnswers, failure);
    if (host.busy) return;
    for (const field of view.requiredFields) {
      const choice = pickedChoice(field, answerTo(answers, field.key));
      if (onNoReply && choice?.ref?.kind === 'no_reply') return onNoReply(field.key, choice.value);
    }
    void work.run('answers', saveAndSendAnswers, failure);
  }

  const sendFromPreview = () =>
    work.run('save', async () => {
      const reviewed = view.ready ? card : await save(true);
      if (reviewed.status !== 'ready')
        throw new Error(
          view.allAnswered
            ? 'Read what stands under the reply, then change it or send it anyway.'
            : 'Answer the question above first, then send.',
        );
      setConfirmation({ kind: 'send', card: reviewed });
    });

  /** Takes the room's draft as it is. The owner reads it once more before it is sent. */
  const acceptDraft = () =>
    work.run('save', async () => {
      const accepted = await save(true, true);
      if (view.canSend) setConfirmation({ kind: 'send', card: accepted });
    });

  const dispatchCardAction = (action: { key: string } | { instruction: string }) =>
    work.run(
      'key' in action ? `proposed:${action.key}` : 'instruction',
      () =>
        client.programs.runCardAction.mutate({
          ...room,
          cardId: result.id,
          revision,
          clientRequestId: crypto.randomUUID(),
          ...action,
        }),
      'Could not send this to the room. Try again.',
    );

  /** For an operation that answers the card as it has become. */
  const change = (name: string, operation: () => Promise<RoomResult>) =>
    work.run(name, async () => edits.show(await operation()));

  const openLink = (url: string) => void work.run('link', () => client.runs.openSourceLink.mutate({ url }));

  return {
    host,
    room,
    address,
    client,
    edits,
    view,
    work,
    typing,
    // A save of the owner's own moves the revision too, and a poll may show that before the save has answered.
    stale: edits.stale && !work.isDoing('save', 'answers'),
    answersSent:
      answersSentAt === card.revision &&
      !edits.dirty &&
      (view.working || card.answerProgress?.state !== 'failed'),
    foundNoReply: noReplyAt === card.revision,
    /** What QuickBooks last said about an import that is still in doubt. */
    importCheck: importCheck?.revision === card.revision ? importCheck : undefined,
    confirmation,
    confirm(next: Confirmation | undefined) {
      if (next) work.setError(undefined);
      setConfirmation(next);
    },
    instructing: instructing || host.asking !== undefined,
    setInstructing(on: boolean) {
      setInstructing(on);
      if (!on) host.asking?.onEnd();
    },
    save,
    pickChoice,
    typeAnswer: (key: string, answer: string) => setAnswer(key, answer, true),
    submitAnswers,
    sendFromPreview,
    acceptDraft,
    dispatchCardAction,
    openLink,
    openGmail: () => card.gmail && openLink(gmailThreadUrl(card.gmail.threadId, card.gmail.account)),
    checkGmail: () =>
      work.run('check', async () => {
        const checked = await client.programs.checkRoomRecordReply.mutate(address);
        edits.show(checked.result);
        setNoReplyAt(checked.found ? undefined : checked.result.revision);
      }),
    checkImport: () =>
      work.run('check', async () => {
        setImportCheck(undefined);
        const {
          outcome,
          message,
          result: checked,
        } = await client.programs.checkExpenseStatus.mutate(address);
        edits.show(checked);
        if (outcome === 'problem') throw new Error(message);
        setImportCheck({ revision: checked.revision, notFound: outcome === 'not_found', message });
      }),
    change,
    /** As it stands now: what was typed before it was closed waits, and must not keep it closed. */
    reopen: () =>
      void change('reopen', () =>
        client.programs.takeUpRoomRecord.mutate({ ...address, revision: card.revision }),
      ),
    loadLatest() {
      edits.discard();
      expenseAnswerKey.forget();
      setTyping(new Set());
      setAnswersSentAt(undefined);
      work.setError(undefined);
    },
  };
}
export type CardPanel = ReturnType<typeof useCardPanel>;
