import {
  executeBrowserCall,
  restoreMaskedSecrets,
  type BrowserCallOutcome,
  type BrowserCallPlan,
} from '#main/browser/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { isBrowserActingTool, opensAddress } from '#shared/browser/tools.ts';
import { describeCall, type DispatchOptions, type PageRuling, type ToolArgs } from './connectionCall.ts';
import { dispatchCall } from './dispatchMcpToolCall.ts';

/** The browser plans the call and sees to the page; it leaves by the same way as any other. */
export function dispatchBrowserCall(
  connectionId: string,
  tool: string,
  input: ToolArgs,
  task: AgentTask,
  options: DispatchOptions,
): Promise<BrowserCallOutcome> {
  const { emit, trace, signal, unattended = false } = options;
  const browserCall = { connectionId, tool, input, task, emit, trace, signal, unattended };
  return executeBrowserCall(browserCall, (plan, lastCheck) => {
    // A password may have joined them just now.
    const secrets = task.secretsAccessed;
    const call = describeCall(connectionId, tool, plan.input, secrets);
    const alwaysAsks = plan.decision === 'force_ask';
    return dispatchCall(
      {
        ...call,
        sideEffect: isBrowserActingTool(tool) ? call.sideEffect : 'external_read',
        forceConfirm: call.forceConfirm || alwaysAsks,
        page: { ...rulingOf(plan), lastCheck },
      },
      // An earlier question did not show what the page calls the element. After a failure the page is unknown.
      { ...options, secrets, approved: options.approved && !alwaysAsks, maxRetries: 0 },
    );
  });
}

function rulingOf(plan: BrowserCallPlan): Omit<PageRuling, 'lastCheck'> {
  const { tool, input, masked, decision, reason, offSiteHost, settings, targets, pageUrl, task } = plan;
  const elementName = (targets.element ?? targets.focus)?.name;
  const commits = decision === 'force_ask' && !opensAddress(tool, input);
  return {
    isAllowed: decision === 'auto',
    reason,
    masked,
    unmask: (edited) => restoreMaskedSecrets(edited, input, task.secretsAccessed),
    card: {
      allowedHosts: settings.allowedHosts,
      ...(offSiteHost && { offSiteHost }),
      ...(elementName && { elementName }),
    },
    // Refs, the agent's words and a cart's number in the address are others each time the page is opened.
    commit: commits ? { element: elementName ?? masked.element, website: plan.host ?? pageUrl } : undefined,
  };
}
