/*
 * Builds the menu entries of an open card and handles what they start. useMoreMenu looks for a
 * to-do already tied to the card and either leads to it or creates one, which also defers the
 * card. useTeaching records a correction, then holds the rule it suggests in state until that is
 * accepted or dropped. Both are hooks, so they must be called on each render in the same order.
 */
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import type { WorkItemMenuItem } from '../../WorkItemActions.tsx';
import { closeExpense } from './expenseActions.ts';
import type { CardPanel } from './useCardPanel.ts';

const TODO_SOURCE = 'room_card';

const LESSONS = {
  priority_wrong: {
    label: 'This is important to me',
    note: 'This message is important to me.',
    rule: (from?: string) =>
      `Treat ${from ? `messages from ${from}` : 'similar messages'} as important unless I say otherwise.`,
  },
  should_not_be_action: {
    label: 'This does not need me',
    note: 'This message does not need my attention.',
    rule: (from?: string) =>
      `Keep ${from ? `routine messages from ${from}` : 'similar routine messages'} out of Work unless they contain a direct request, commitment, deadline, or material risk.`,
  },
};

/** As a day of the owner's calendar. */
function tomorrow(): string {
  // The local day is rebuilt in UTC so that `toISOString` cannot shift it across midnight.
  // Overflow rolls over: day 32 of January becomes 1 February.
  const now = new Date();
  return new Date(Date.UTC(now.getFullYear(), now.getMonth(), now.getDate() + 1)).toISOString().slice(0, 10);
}

const present = (items: (WorkItemMenuItem | false | undefined)[]) => items.filter((item) => !!item);

export function useMoreMenu(panel: CardPanel): WorkItemMenuItem[] {
  const { host, view, work, edits, address, client } = panel;
  const { workspaceId, programId, id } = address;
  const { card, revision } = edits;
  const navigate = useNavigate();
  // A locked card returns before the to-do is used, so its list is not fetched. The hook itself
  // must still run ahead of that return.
  const todos = api.todos.list.useQuery({ workspaceId }, { enabled: !view.locked });
  const proposedActionsFlag = api.settings.getProposedActionsEnabled.useQuery({ workspaceId }).data === true;
  // The link is found by searching serialized text, so the key must match the `workItemId` written
  // in addToTodo. The quotes added by `JSON.stringify` keep the id `a1` from matching `a12`.
  const linkedTodo = todos.data?.find(({ suggestionContext }) =>
    suggestionContext?.includes(`"workItemId":${JSON.stringify(id)}`),
  );

  const defer = async () =>
    edits.show(await client.programs.deferRoomRecord.mutate({ ...address, revision }));
  function addToTodo(dueDate: string | null) {
    if (linkedTodo)
      return void navigate(`/operations?scope=todos&selected=${encodeURIComponent(linkedTodo.id)}`);
    // The to-do is created before the card is deferred, so a failed create leaves the card where
    // it was.
    void work.run('defer', async () => {
      await client.todos.create.mutate({
        workspaceId,
        title: card.title,
        description: card.finding,
        priority: card.priority === 'high' ? 'high' : 'medium',
        dueDate,
        source: TODO_SOURCE,
        tags: ['needs-you', programId],
        suggestionContext: { programId, workItemId: id },
      });
      await defer();
    });
  }

  const inGmail = view.isDraft &&
    card.gmail && { label: 'Open in Gmail', onSelect: panel.openGmail, disabled: work.isDoing('link') };
  if (view.locked) {
    // One that was set aside has it as its button.
    const reopen = view.canReopen &&
      card.status !== 'deferred' && { label: 'Reopen card', onSelect: panel.reopen };
    return present([view.awaitingOutcome && inGmail, reopen]);
  }
  // One flag covers adding, deferring and closing, so none of them starts while a deferral runs or
  // the edits are behind the card.
  const disabled = work.isDoing('defer') || panel.stale;
  return present([
    inGmail,
    { label: linkedTodo ? 'View To-Do' : 'Add to To-Do', onSelect: () => addToTodo(null), disabled },
    !linkedTodo && { label: 'Remind me tomorrow', onSelect: () => addToTodo(tomorrow()), disabled },
    { label: 'Defer without a task', onSelect: () => void work.run('defer', defer), disabled },
    view.isExpense &&
      !view.isDuplicate && {
        label: 'Close without importing',
        onSelect: () => void closeExpense(panel),
        disabled,
      },
    ...(host.moreItems ?? []),
    proposedActionsFlag && { label: 'Tell the room what to do…', onSelect: () => panel.setInstructing(true) },
  ]);
}

/** Correcting the review that a card came from, and the standing rule that the correction suggests. */
export function useTeaching({ host, work, edits: { card }, client: { programs } }: CardPanel) {
  const [suggestedRule, setSuggestedRule] = useState<string>();
  const { sourceItemId } = card;
  const id = card.lastSeenWorkSessionId ?? card.workSessionId;
  // Without both a session and a source item there is nothing to correct, and the lessons are left
  // out of the menu.
  const item = id && sourceItemId ? { workspaceId: host.workspaceId, id, sourceItemId } : undefined;

  const recordFeedback = (kind: keyof typeof LESSONS) =>
    work.run('teach', async () => {
      if (!item) return;
      await programs.recordWorkCorrection.mutate({ ...item, kind, note: LESSONS[kind].note });
      // Set only after the correction is stored, so a failed one suggests no rule.
      setSuggestedRule(LESSONS[kind].rule(card.gmail?.recipient));
    });

  const acceptSuggestedRule = () =>
    work.run('rule', async () => {
      if (!item || !suggestedRule) return;
      const { ruleProposals } = await programs.proposeWorkRule.mutate({ ...item, text: suggestedRule });
      // The answer is a list of proposals. The last open one with this source item and exact text
      // is taken; if none matches, nothing is accepted and the suggestion stays.
      const proposal = ruleProposals.findLast(
        (one) => one.status === 'proposed' && one.sourceItemId === sourceItemId && one.text === suggestedRule,
      );
      if (!proposal) return;
      await programs.resolveWorkRule.mutate({
        workspaceId: item.workspaceId,
        id: item.id,
        proposalId: proposal.id,
        accept: true,
      });
      // Cleared only once the rule is accepted, so after a failure it can be tried again.
      setSuggestedRule(undefined);
      toast.success('Standing rule added');
    });

  const lessons = (['priority_wrong', 'should_not_be_action'] as const).map((kind) => ({
    label: LESSONS[kind].label,
    onSelect: () => void recordFeedback(kind),
    disabled: work.isDoing('teach'),
  }));
  return {
    teachItems: present([
      ...(item ? lessons : []),
      host.onSaveToKnowledge && { label: 'Save to Knowledge', onSelect: host.onSaveToKnowledge },
      ...(host.exitItems ?? []),
    ]),
    suggestedRule,
    acceptSuggestedRule,
    dropSuggestedRule: () => setSuggestedRule(undefined),
  };
}
