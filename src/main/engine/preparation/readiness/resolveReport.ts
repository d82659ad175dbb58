/*
 * Checks a playbook copy's compiled plan against what the workspace offers. The plan becomes a
 * manifest of needs, the survey feeds both the manifest's context and the probes, and
 * `resolveDependencies` holds the one against the other. A plan that can't be used and an error on
 * the way both end in `ungrounded`, so the caller gets the same shape in each case.
 */
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { readCompiledPlan, type CompiledPlan } from '../compiledPlan.ts';
import type { DependencyReport } from '../dependencies/dependencyReport.ts';
import { compileDependencyManifest, computeManifestHash } from '../dependencies/manifest.ts';
import { buildManifestContext } from '../dependencies/manifestContext.ts';
import { buildDependencyProbes } from '../dependencies/probes.ts';
import { resolveDependencies } from '../dependencies/resolveDependencies.ts';
import type { PlaybookCopy, RunPreparationRequest } from '../request.ts';
import type { ToolSurvey } from '../toolSurvey.ts';

const log = createLogger('run-readiness');

type UngroundedReason = 'no_compiled_plan' | 'plan_outdated' | 'plan_not_approved' | 'resolution_failed';

export interface ResolvedReadiness {
  report: DependencyReport;
  manifestHash: string;
  /** Why there was nothing to look at; the report is empty then. */
  ungroundedReason: UngroundedReason | null;
}

/** Whether all is there that the copy's compiled plan needs. Never fails. */
export function resolveReport(
  { playbookId, workspaceId, model, inputs = {}, mode }: RunPreparationRequest,
  playbook: PlaybookCopy,
  survey: ToolSurvey,
): ResolvedReadiness {
  // The status is 'ready' here although nothing was checked. Whoever must tell this from a real
  // 'ready' has to read `ungroundedReason`. `checkedAt` and `expiresAt` are the same moment, so
  // the report has no lifetime.
  const ungrounded = (ungroundedReason: UngroundedReason): ResolvedReadiness => {
    const now = timestamp();
    const report = { status: 'ready', mode, checkedAt: now, expiresAt: now } as const;
    return { report: { ...report, manifestHash: '', resolutions: [] }, manifestHash: '', ungroundedReason };
  };
  try {
    const plan = readCompiledPlan(playbook.planData);
    const reason = whyUngrounded(plan);
    // `whyUngrounded` already gives a reason for a null plan; testing `plan` again lets the
    // compiler treat it as present below.
    if (!plan || reason) return ungrounded(reason ?? 'no_compiled_plan');
    const manifest = compileDependencyManifest(plan, buildManifestContext({ playbookId, model }, survey));
    // Computed before resolving, because the report carries the same hash that is returned beside
    // it.
    const manifestHash = computeManifestHash(manifest);
    const probes = buildDependencyProbes({ workspaceId, runInputs: inputs }, survey);
    const report = resolveDependencies(manifest, probes, { mode, manifestHash });
    return { report, manifestHash, ungroundedReason: null };
  } catch (err) {
    log.warn({ err, playbookId }, 'dependency resolution failed — run proceeds (log-only)');
    return ungrounded('resolution_failed');
  }
}

/**
 * The order decides which reason is told: a plan that is both outdated and not approved counts as
 * 'plan_outdated'. A plan without steps counts as no plan.
 */
function whyUngrounded(plan: CompiledPlan | null): UngroundedReason | null {
  if (!plan || plan.steps.length === 0) return 'no_compiled_plan';
  if (plan.outdated) return 'plan_outdated';
  return plan.approvedAt ? null : 'plan_not_approved';
}
