/*
 * Turns a chosen action, a typed answer or a panel's result into one resolver and carries it out.
 * decide first lets leadOn deal with resolvers that only take the owner elsewhere; the rest go
 * through settle, which runs perform inside carryOut. Kinds in HELD_VIAS are first handed to
 * holdDecision, so that they can still be taken back, while the others run at once. The state is
 * kept outside the component under a key of workspace and card, so a decision can end after its
 * card has left the screen.
 */
import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { useHandToAgent } from '#renderer/chat/keys/useHandToAgent.ts';
import { useRunTodo } from '#renderer/runs/operations/useRunTodo.ts';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { draftKey, keepUnsent } from '#renderer/shell/unsentWork.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { DecisionAction, DecisionCard, DecisionResolver } from '#shared/feed/index.ts';
import { HOME_ORIGIN as origin } from '#shared/home/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { getDecisionCommand } from '#shared/rooms/decisionCommands.ts';
import {
  carryOut,
  decisionKey,
  forgetFailure,
  holdDecision,
  isDecided,
  takeBack,
  useDecisionStates,
  type Choice,
} from './heldDecisions.ts';

type Via = DecisionResolver['via'];
type OpenAnswer = Extract<DecisionResolver, { via: 'runs.provideInput' | 'chats.answer' }>;

/** An agent goes on with these, and that can't be undone. */
const HELD_VIAS = new Set<Via>(['runs.approve', 'runs.advanceStep', 'runs.provideInput', 'chats.answer']);

/**
 * These set a run going, so choiceOf words them as started, not as done.
 */
const GOES_ON = new Set<Via>(['runs.retryStep', 'runs.resume', 'runs.startAgain']);

/**
 * The cap for checkUnchanged, where a card missing from the reply counts as changed.
 */
const MOST_GATES = 200;
const CHANGED =
  'This has been changed or answered in the meantime, so your decision was not used. Look at it again.';

/** All that the owner sees of a question. */
const contentOf = ({ title, what, panel }: DecisionCard) => JSON.stringify([title, what, panel]);

/** Cards whose view can tell by itself why a decision has failed. */
const shown = new Set<string>();

/** Carries out what the owner decides on a card. */
export function useDecisions(card: DecisionCard, onResolved: () => void) {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const { client } = utils;
  const navigate = useNavigate();
  const handToAgent = useHandToAgent();
  const runTodo = useRunTodo();
  const openChat = useUIStore((store) => store.setActiveChatSessionId);
  const key = decisionKey(workspaceId, card);
  const state = useDecisionStates((states) => states[key]);
  // While the card is mounted its key stands in the shown set, and settle leaves the report of a
  // failure to the card. The cleanup also runs when the key changes, so no key of an earlier card
  // stays behind.
  useEffect(() => {
    shown.add(key);
    return () => {
      shown.delete(key);
      forgetFailure(key);
    };
  }, [key]);

  /** For the figures on how the owner decides; a decision does not fail for want of it. */
  const note = (actionId: string) =>
    client.home.recordDecision
      .mutate({
        workspaceId,
        cardId: card.id,
        cardKind: card.kind,
        actionId,
        origin,
        ...(card.ageMs !== undefined && { ageAtDecisionMs: card.ageMs }),
        ...(card.recommendedActionId && { recommendedActionId: card.recommendedActionId }),
      })
      .catch(() => {});

  // Each invalidate resolves once the queries in use have fetched again, so whoever awaits this
  // goes on with fresh lists.
  const reload = () =>
    Promise.all([utils.home.decisionStack.invalidate(), utils.feed.listItems.invalidate()]);

  /** What the owner has read may be older than what the run asks now. */
  async function checkUnchanged() {
    // Asked through the plain client and not read from the query cache, so the comparison is with
    // what the server says now. If a panel has gained an option since, the two JSON strings differ
    // and the throw comes before perform has sent anything.
    const { cards } = await client.home.decisionStack.query({
      workspaceId,
      surface: 'program',
      cap: MOST_GATES,
    });
    const current = cards.find(({ id }) => id === card.id);
    if (!current || contentOf(current) !== contentOf(card)) throw new Error(CHANGED);
  }

  // The typed draft is dropped only after act has succeeded, so after a failure the owner's words
  // are still there to be sent again.
  async function settle(choice: Choice, act: () => Promise<unknown>) {
    try {
      await carryOut(key, choice, async () => {
        await act();
        keepUnsent(draftKey(workspaceId, `answer:${card.id}`), undefined);
        await reload();
        onResolved();
      });
    } catch (error) {
      // A card on screen can show the failure from its state; once it is gone, a toast is the only
      // way to tell the owner.
      if (!shown.has(key)) toastError(error);
      // Needed after a failure too: with CHANGED, the card on screen is out of date.
      await reload();
    }
  }

  /** Leads the owner on to where the matter is settled. False where the card itself settles it. */
  function leadOn(resolves: DecisionResolver): boolean {
    switch (resolves.via) {
      case 'navigate':
        void navigate(resolves.href);
        return true;
      case 'chats.open':
        openChat(resolves.sessionId);
        void navigate('/?view=chat');
        return true;
      case 'todos.run':
        runTodo({ ...resolves, id: resolves.todoId });
        return true;
      case 'commands.start': {
        const command = getDecisionCommand(resolves.commandId);
        // An unknown command still counts as led on, so decide stops here and nothing is recorded
        // or sent.
        if (!command) toast.error('This action is no longer available');
        else handToAgent(command.message, { requiredReview: command.requiredReview });
        return true;
      }
      default:
        return false;
    }
  }

  // Makes the server call that belongs to the resolver and lets errors through, since settle is
  // what catches them.
  async function perform(resolves: DecisionResolver): Promise<void> {
    // Called before the server is awaited, because the owner may move to another page during the
    // call.
    const goTo = fromHere();
    // A card without an address gets no message, as there is nowhere to lead.
    const goToRun = (said: string, address = card.href) =>
      address && goTo(said, () => void navigate(address));
    switch (resolves.via) {
      case 'runs.approve': {
        const { runId, stepId, approved, seen } = resolves;
        await client.runs.approve.mutate({ runId, stepId, approved, seen, origin });
        break;
      }
      case 'runs.advanceStep': {
        const { runId, stepId } = resolves;
        await client.runs.advanceStep.mutate({ runId, stepId, origin });
        break;
      }
      case 'runs.retryStep':
        await client.runs.retryStep.mutate({ runId: resolves.runId });
        goToRun('The step is tried again');
        break;
      case 'runs.resume':
        await client.runs.resume.mutate({ runId: resolves.runId });
        goToRun('The run goes on');
        break;
      case 'runs.startAgain': {
        // The link is built from the run that the server returns, not from the card's own address.
        const { runId: id, playbookId } = await client.runs.startAgain.mutate({ runId: resolves.runId });
        goTo('Workflow run started', () => void navigate(runNotificationUrl({ id, playbookId })));
        break;
      }
      case 'runs.provideInput': {
        const { runId, inputId, answer } = resolves;
        await client.runs.provideInput.mutate({ runId, inputId, answer, origin });
        break;
      }
      case 'chats.answer': {
        const { sessionId, inputId, answer } = resolves;
        const { success } = await client.chat.answerPanel.mutate({ sessionId, inputId, answer });
        // This call can come back without an error and still not have taken the answer. The throw
        // puts that on the same path as a question that has changed.
        if (!success) throw new Error(CHANGED);
        break;
      }
      case 'todos.complete':
        await client.todos.update.mutate({ id: resolves.todoId, status: 'done' });
        break;
      case 'rfp.setBidDecision': {
        const { opportunityId: id, decision } = resolves;
        await client.rfp.setBidDecision.mutate({ workspaceId, id, decision, origin });
        break;
      }
      case 'rfp.recordOutcome': {
        const { opportunityId: id, outcome } = resolves;
        await client.rfp.recordOutcome.mutate({ workspaceId, id, outcome, origin });
        break;
      }
      case 'rfp.acknowledgeAmendment':
        await client.rfp.acknowledgeAmendment.mutate({ workspaceId, id: resolves.opportunityId });
        break;
      case 'hooks.turnOn':
        await client.hooks.update.mutate({ id: resolves.hookId, active: true });
        break;
      case 'hooks.settleMissed': {
        const { until, run } = resolves;
        await client.hooks.settleMissed.mutate({ workspaceId, until, run });
        break;
      }
      case 'setup.skip':
        await client.home.answerSetupCard.mutate({ workspaceId, step: resolves.step, outcome: 'skipped' });
        break;
      // leadOn has already dealt with these in decide, so nothing is left to do for them.
      case 'navigate':
      case 'chats.open':
      case 'todos.run':
      case 'commands.start':
    }
  }

  // The order counts: leadOn comes before isDecided, so a card that is already decided can still
  // lead on, while a second click on a deciding action is dropped.
  function decide(actionId: string, resolves: DecisionResolver, choice = choiceOf(resolves)) {
    if (leadOn(resolves) || isDecided(key)) return;
    // Answers to a chat are not checked beforehand; for them the success flag in perform does that
    // work.
    const isOfRun = resolves.via.startsWith('runs.');
    if (!HELD_VIAS.has(resolves.via)) {
      // note swallows its own errors, so waiting for it cannot keep perform from running.
      void settle(choice, async () => {
        await note(actionId);
        await perform(resolves);
      });
      return;
    }
    holdDecision(key, choice, (isClosing) =>
      settle(choice, async () => {
        // A closing window hears no answer any more. The run itself still knows its own questions.
        if (isOfRun && !isClosing) await checkUnchanged();
        // Here the act comes before the note, so a decision that checkUnchanged or the server
        // refuses is not recorded.
        await perform(resolves);
        await note(actionId);
      }),
    );
  }

  return {
    state,
    takeBack: () => takeBack(key),
    choose: ({ id, resolves }: DecisionAction) => decide(id, resolves),
    /** What the owner has typed where the card leaves the answer open. */
    answer(text: string) {
      // Fills the first open action with the trimmed text, so "  yes " is sent as "yes". ANSWERED
      // is passed along because choiceOf would parse the text: a typed {"confirmed":true} would
      // otherwise be worded as an approval.
      const open = card.actions.map(({ resolves }) => resolves).find(isOpenAnswer);
      if (open && text.trim()) decide('answer', { ...open, answer: text.trim() }, ANSWERED);
    },
    /** What the question's own panel gives back. */
    submit(result: object) {
      const { panel, source } = card;
      if (!panel) return;
      const { inputId } = panel;
      const answer = JSON.stringify(result);
      // Compared as JSON text, so the order of the keys counts. A result equal to an offered
      // answer is recorded under that action's id, any other as "answer".
      const offered = card.actions.find(({ resolves }) => 'answer' in resolves && resolves.answer === answer);
      decide(
        offered?.id ?? 'answer',
        source.type === 'chat'
          ? { via: 'chats.answer', sessionId: source.id, inputId, answer }
          : { via: 'runs.provideInput', runId: source.id, inputId, answer },
      );
    },
  };
}

/**
 * An answer of nothing but spaces marks the action as one for the owner to fill in; "yes" does
 * not.
 */
export const isOpenAnswer = (resolves: DecisionResolver): resolves is OpenAnswer =>
  'answer' in resolves && !resolves.answer.trim();

const ANSWERED: Choice = { held: 'Sending your answer', done: 'Answered' };
const APPROVED: Choice = { held: 'Approving', done: 'Approved' };
const DECLINED: Choice = { held: 'Declining', done: 'Declined', isNo: true };

/** The first word stands there while nothing has happened yet, so it must not read as done. */
function choiceOf(resolves: DecisionResolver): Choice {
  if (resolves.via === 'runs.approve') return resolves.approved ? APPROVED : DECLINED;
  if (resolves.via === 'runs.advanceStep') return { held: 'Going on', done: 'Went on' };
  if (GOES_ON.has(resolves.via)) return { held: '', done: 'Started' };
  if (resolves.via === 'setup.skip') return { held: '', done: 'Skipped', isNo: true };
  if (!('answer' in resolves)) return { held: '', done: 'Done' };
  const { action, confirmed, _cancelled } = parsedAnswer(resolves.answer);
  // Cancelling wins over the rest: {"_cancelled":true,"action":"approve"} is worded as declined.
  // confirmed must be the boolean, so {"confirmed":"yes"} is only "Answered".
  if (_cancelled) return DECLINED;
  return confirmed === true || action === 'approve' || action === 'accept' ? APPROVED : ANSWERED;
}

/**
 * Never throws: plain text is no JSON and gives an object without fields, which choiceOf words as
 * "Answered".
 */
function parsedAnswer(answer: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(answer);
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}
