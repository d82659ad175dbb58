/*
 * Ties a turn's searches and model costs to the records of a scan. A turn without an allowance is
 * not charged, and a search is recorded only if `beforeTool` was handed a recorder for it, which
 * `afterTool` then picks up by the call object.
 */
import { rfpCollection, type ModelAllowance, type SearchResult } from '#main/contracts/rfpCollection.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import type { Turn, TurnToolCall } from '../../turn/turn.ts';

const underWay = new WeakMap<TurnToolCall, (result: SearchResult) => Promise<unknown>>();

const accounts = new WeakMap<Turn, { allowance: ModelAllowance; chargedUsd: number }>();

/**
 * `costUsd` is a running total, so only the growth is charged: after 0.25, a total of 0.40 charges
 * 0.15. Repeated calls charge nothing twice.
 */
function chargeScan(turn: Turn): void {
  const account = accounts.get(turn);
  if (!account || turn.costUsd <= account.chargedUsd) return;
  account.allowance.charge(turn.costUsd - account.chargedUsd);
  account.chargedUsd = turn.costUsd;
}

/** Has the searches of a scan's collectors, and what their model costs, put on record. A search that can't be is not made. */
export const rfpRecorder: TurnHooks = {
  name: 'RFP search recorder',
  mustAnswer: true,
  startTurn(turn) {
    const { task } = turn;
    const allowance = rfpCollection.modelAllowance(task);
    if (!allowance) return;
    accounts.set(turn, { allowance, chargedUsd: 0 });
    // The allowance can only lower a limit the task already has.
    task.maxCostUsd = Math.min(task.maxCostUsd ?? Infinity, allowance.leftUsd);
  },
  afterModelCall(turn, { toolCalls }) {
    chargeScan(turn);
    // Only an answer that still wants tools is cut short; one without calls had finished.
    const isCutShort = toolCalls.length > 0 && turn.costUsd >= (turn.task.maxCostUsd ?? Infinity);
    if (isCutShort) accounts.get(turn)?.allowance.cutShort();
  },
  // An answer that broke off is paid for too.
  afterTurn: chargeScan,
  beforeTool({ task }, call) {
    const begun = rfpCollection.beginSearch(task, call.name, call.input);
    // Whatever comes without a recorder goes back to the runtime unchanged.
    if (!begun || !('record' in begun)) return begun;
    underWay.set(call, begun.record);
    return undefined;
  },
  async afterTool(turn, call, result) {
    const record = underWay.get(call);
    if (!record) return;
    result.forModel = await record(result);
    turn.isDone = rfpCollection.hasSearchedEnough(turn.task);
  },
};
