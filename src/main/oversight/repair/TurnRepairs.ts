import { classifyError } from '#main/models/index.ts';
import type { RepairEvent } from '#shared/schemas/repairEvent.ts';
import { extractRepairLearnings, learningName, loadRepairLearnings } from '../learnings/repairLearnings.ts';
import { buildAgentLoopStrategies, shorten, type AgentLoopStrategyContext } from './agentLoopStrategies.ts';
import { classifyFailure, type FailureClassification, type RepairContract } from './classifyFailure.ts';
import { repairEngine } from './RepairEngine.ts';
import { listRepairEventsForRun, updateRepairOutcome } from './repairEventStore.ts';
import { countAttempts, REPLAN, selectStrategy, type StrategySelection } from './selectStrategy.ts';

/** A single failure the model reads and deals with by itself. */
const FAILURES_BEFORE_REPAIR = 2;
const MAX_REASON_CHARS = 2000;
/** Tools hand their failures on as text. */
const HTTP_STATUS = /\b(?:http|status(?: code)?)\W{1,3}([45]\d\d)\b/i;

interface FailedCall extends Omit<AgentLoopStrategyContext, 'advisor'> {
  errorMessage: string;
  toolContract: RepairContract;
  /** The number of the model's answer that made the call. */
  round: number;
  /** This very call has failed before. */
  isRepeated: boolean;
  /** It has failed so often that it is made no more. */
  isWithheld: boolean;
  /** The owner has to sign in to the tool's connection again. */
  isSignedOut: boolean;
  /** Tells the model another way. Null when there is no advice. */
  advise: () => Promise<{ suggestedTool?: string } | null>;
}

/** The failures of one tool since it last worked. */
interface Chain {
  failures: number;
  attempts: RepairEvent[];
  /** Of the last attempt. */
  round?: number;
  /** The tool whose success would show that the last attempt has helped. */
  provenBy?: string | undefined;
}

/** The repairs of one turn, from a tool's failures to what is learned from them. Only those of a run are stored. */
export class TurnRepairs {
  private readonly workspaceId: string;
  private readonly step: { runId: string; stepId: string } | undefined;
  private readonly chains = new Map<string, Chain>();
  private readonly eventIds = new Set<string>();

  constructor(workspaceId: string, step?: { runId: string; stepId: string }) {
    this.workspaceId = workspaceId;
    this.step = step;
  }

  async failed(call: FailedCall): Promise<void> {
    const { failedTool: toolName, errorMessage, toolContract, round, isWithheld } = call;
    const chain = this.chains.get(toolName) ?? { failures: 0, attempts: [] };
    this.chains.set(toolName, chain);
    chain.failures++;
    // Calls of one answer were all made before the model could read a notice.
    if (!isWithheld && (chain.failures < FAILURES_BEFORE_REPAIR || chain.round === round)) return;

    const httpStatus = Number(HTTP_STATUS.exec(errorMessage)?.[1]) || undefined;
    const classification = classifyFailure({ errorMessage, httpStatus, toolContract });
    if (!isWithheld && !isLikelyToFailAgain(call, classification)) return;
    const selection = isWithheld ? REPLAN : this.select(call, classification, chain.attempts);
    if (!selection) return;

    chain.round = round;
    chain.provenBy = toolName;
    const strategies = buildAgentLoopStrategies({
      ...call,
      async advisor() {
        const advice = await call.advise();
        chain.provenBy = advice?.suggestedTool;
        return { outcome: 'still_failing', ...(!advice && { reason: 'advisor returned null' }) };
      },
    });
    const { runId = '', stepId = '' } = this.step ?? {};
    // A step that is resumed or retried goes on with its chain.
    const earlier = listRepairEventsForRun(runId).filter((event) => event.stepId === stepId);
    const reason = `${learningName(toolName)}: ${shorten(errorMessage, MAX_REASON_CHARS)}`;
    const failure = { errorMessage: reason, toolName };
    const event = await repairEngine.execute(
      { runId, stepId, attemptNumber: earlier.length + 1, classification, failure, selection },
      { strategies, persist: this.step !== undefined },
    );
    chain.attempts.push(event);
    this.eventIds.add(event.eventId);
  }

  succeeded(toolName: string, round: number): void {
    for (const chain of this.chains.values()) {
      const last = chain.attempts.at(-1);
      if (chain.provenBy !== toolName || chain.round === round || last?.outcome !== 'still_failing') continue;
      chain.provenBy = undefined;
      updateRepairOutcome(last.eventId, 'fixed');
    }
    this.chains.delete(toolName);
  }

  /** Once, however the turn has ended. */
  async learn(): Promise<void> {
    const { step, workspaceId, eventIds } = this;
    if (step && eventIds.size > 0) await extractRepairLearnings({ runId: step.runId, workspaceId, eventIds });
  }

  private select(
    { failedTool, errorMessage, toolContract }: FailedCall,
    { failureClass, matchedFailureMode, isDefault }: FailureClassification,
    priorAttempts: readonly RepairEvent[],
  ): StrategySelection | undefined {
    const { workspaceId } = this;
    const learned = loadRepairLearnings({ workspaceId, toolName: learningName(failedTool), failureClass });
    const query = {
      failureClass,
      toolContract,
      priorAttempts,
      workspaceLearnings: learned.filter((learning) => countAttempts(priorAttempts, learning) === 0),
    };
    const preferred = selectStrategy({ ...query, failureMode: matchedFailureMode });
    const isUsedUp = countAttempts(priorAttempts, preferred) >= preferred.maxAttempts;
    const selection = isUsedUp ? selectStrategy(query) : preferred;
    // Most errors that no rule knows are about the arguments: "the same again" would be wrong advice.
    const isUnknown = isDefault && !classifyError(errorMessage, 'tool').retryable;
    return isUnknown && selection.source === 'taxonomy_default' ? undefined : selection;
  }
}

/** Two dead pages say nothing about the third; a service that is signed out or too busy answers no call. */
function isLikelyToFailAgain(
  { isRepeated, isSignedOut }: FailedCall,
  { failureClass }: FailureClassification,
): boolean {
  if (failureClass === 'auth') return isSignedOut;
  return isRepeated || failureClass === 'rate_limit';
}
