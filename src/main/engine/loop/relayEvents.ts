import type { RoomScope } from '#main/contracts/agents.ts';
import { inputGates } from '#main/contracts/inputGates.ts';
import { createProvisionalPlanStateWriter, type ObservedPlan } from '#main/oversight/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { consumeRecords } from '../answers/runCommands.ts';
import type { AttemptOptions } from '../attempts/executeAgentTask.ts';
import type { EngineContext } from '../EngineContext.ts';
import { actsOutside } from '../outward/runRetryPolicy.ts';
import type { RunRow } from '../runs.ts';
import { roomPublisher } from '../streams/RoomStreamEvents.ts';
import { answerAgain, type OpenQuestion } from './earlierAnswers.ts';
import type { StepJournal } from './StepJournal.ts';

export interface RelayTarget {
  run: RunRow;
  journal: StepJournal;
  plan: ObservedPlan;
  roomScope: RoomScope | null;
  secrets: ReadonlyMap<string, string>;
  /** What an earlier attempt had asked when it was stopped, without those that have their result by now. */
  openQuestions: OpenQuestion[];
}

/** Hands each event of the run's agent to the step's record, the run's watchers and its room, at once. */
export function relayEvents(
  { engine }: EngineContext,
  { run, journal, plan, roomScope, secrets, openQuestions }: RelayTarget,
): NonNullable<AttemptOptions['onEvent']> {
  const publish = roomPublisher(run.workspaceId, run.id, roomScope, secrets);
  const planState = createProvisionalPlanStateWriter({ workspaceId: run.workspaceId, runId: run.id, plan });
  let waitingFor: string | undefined;
  return (attempt, envelope) => {
    const { event } = envelope;
    journal.append(event);
    // The agent works on, so the question is over, also when nobody has answered it.
    if (waitingFor && event.type !== 'ui_panel' && !isWaitedFor(waitingFor)) {
      engine.inputAnswered(run.id, waitingFor);
      waitingFor = undefined;
    }
    if (event.type === 'ui_panel' && event.blocking) {
      // Before the agent begins to wait: an answer may come as soon as the window sees the question.
      journal.flush();
      answerAgain(run, openQuestions, event);
      const { inputId, panelType, props } = event;
      engine.suspendRunForInput(run.id, { inputId, panelType, props }, 'event relay');
      waitingFor = inputId;
    }
    if (event.type === 'steer_injected') consumeRecords(run.id, 'steer');
    // What a tool changes must be on record before it does, and before the agent goes on, or a crash would repeat it.
    if (event.type === 'tool_call' && actsOutside(event.tool)) journal.flush();
    if (event.type === 'tool_result' && toolRegistry.getSideEffectClass(event.tool) !== 'read')
      journal.flush();
    if (event.type === 'tool_result') planState.flush(journal.events);
    engine.emitProgress(run.id, { type: 'agent_event', event });
    publish?.(attempt, envelope);
  };
}

const isWaitedFor = (inputId: string): boolean => inputGates.hasPending(inputId);
