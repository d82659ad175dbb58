/*
 * Finds out, for each tool a playbook refers to, whether it is built in, belongs to a connection
 * or is offered by nobody, and turns the problems into issues. `auditTools` first settles the
 * owner of each name, since the later checks all work from that result. Connections, keys and
 * withdrawn tools are then looked at separately, and the importance of a tool decides how serious
 * its own issue is. The survey is passed through everything, so connection states come from one
 * snapshot.
 */
import type { PlaybookIssue, PlaybookReport } from '#main/contracts/playbookChecks.ts';
import { bareMcpToolName, mcpBridge, sourceWithoutKey } from '#main/connections/index.ts';
import { nameOnConnection, type ToolSurvey } from '../toolSurvey.ts';
import { buildConnectionIssue, resolveDeletedConnectionLabel } from './connectionIssues.ts';
import { collectReferencedTools, type PlaybookShape } from './playbookShape.ts';

type AuditedTool = PlaybookReport['toolAudit']['resolved'][number];

/** Who offers each tool that the playbook refers to, and what is wrong with it. */
export function auditTools(
  shape: PlaybookShape,
  survey: ToolSurvey,
  playbookId?: string,
): { resolved: AuditedTool[]; issues: PlaybookIssue[] } {
  // A tool named in several places is audited once and gets at most one tool issue.
  const names = [...new Set(collectReferencedTools(shape))];
  const bound = boundConnections(shape);
  // Only names without a built-in tool or a live owner need the stored history, and they are
  // looked up together in one query.
  const former = survey.formerOwners(
    names.filter((name) => !survey.builtInTool(name) && survey.resolveToolOwners(name).length === 0),
  );
  const resolved = names.map((name) => auditTool(name, bound.get(name), former.get(name), survey));

  const withdrawn = findWithdrawnTools(resolved, survey);
  const isNeeded = neededTools(shape);
  // The two sources can't both apply to one tool: `withdrawn` holds only tools found on a
  // connection, `missingTool` only unresolved ones.
  const issues = resolved.flatMap((tool) => {
    const issue = withdrawn.get(tool.name) ?? (tool.via === 'unresolved' ? missingTool(tool) : undefined);
    if (!issue) return [];
    // A step can do without a tool that it may use beside others.
    return isNeeded(tool.name) ? issue : { ...issue, severity: 'info' as const };
  });
  // A service used only for tools the playbook can do without raises no key error.
  // `connectionIssues`, in contrast, gets all the resolved tools.
  const keys = keyIssues(
    resolved.filter(({ name }) => isNeeded(name)),
    survey,
    { workspaceId: shape.workspaceId, playbookId },
  );
  return { resolved, issues: [...connectionIssues(resolved, survey), ...keys, ...issues] };
}

/** The accounts that the compiled plan has settled on. */
const boundConnections = ({ compiledPlan }: PlaybookShape): ReadonlyMap<string, string> =>
  new Map(
    (compiledPlan?.steps ?? []).flatMap(({ toolName, connectionId }) =>
      toolName && connectionId ? [[toolName, connectionId] as const] : [],
    ),
  );

function auditTool(
  name: string,
  boundTo: string | undefined,
  formerOwners: readonly string[] = [],
  survey: ToolSurvey,
): AuditedTool {
  if (survey.builtInTool(name) || survey.isCustomTool(name)) return { name, via: 'builtin' };
  // A connection written into the tool's name wins over the one the compiled plan has chosen.
  const named = survey.connectionOf(name) ?? boundTo;
  const live = survey.resolveToolOwners(name).map(({ connectionId }) => connectionId);
  // Ids without a health entry belong to connections the survey doesn't know, so they are dropped
  // here. Former owners stay if they are still listed, which lets a disconnected service be
  // reported as such and not as a missing tool.
  const candidates = [...(named === undefined ? [] : [named]), ...live, ...formerOwners].filter(
    (id) => survey.healthOf(id) !== undefined,
  );
  // The named connection is taken even when it is unwell, so a run isn't silently pointed at
  // another account. With A named and in error and B healthy, the result is A; if A is gone, it is
  // B. With no healthy candidate the first one is used, so that its state gets reported.
  const connectionId =
    candidates.find((id) => id === named) ??
    candidates.find((id) => survey.healthOf(id) === 'healthy') ??
    candidates[0];
  // The id of the vanished connection is kept because `missingTool` words its message by it.
  if (connectionId === undefined) return { name, via: 'unresolved', ...(named && { connectionId: named }) };
  return { name, via: 'mcp', connectionId, connectionStatus: survey.healthOf(connectionId) };
}

/** One for each connection that the playbook needs and that is not well. */
function connectionIssues(resolved: readonly AuditedTool[], survey: ToolSurvey): PlaybookIssue[] {
  // Built-in and unresolved-by-anyone tools put `undefined` in the set, which matches no
  // connection.
  const used = new Set(resolved.map(({ connectionId }) => connectionId));
  return survey.connections
    .filter(({ id, status }) => used.has(id) && status !== 'healthy')
    .map(({ id, name, status }) => buildConnectionIssue(id, name, status));
}

/** One for each service that is up and would refuse all that it is asked. */
function keyIssues(
  needed: readonly AuditedTool[],
  survey: ToolSurvey,
  ofPlaybook: Parameters<typeof sourceWithoutKey>[1],
): PlaybookIssue[] {
  const used = new Set(needed.map(({ connectionId }) => connectionId));
  return survey.connections.flatMap(({ id, name, status }): PlaybookIssue[] => {
    // Only healthy connections are asked about, as the others already have an issue from
    // `connectionIssues`. What comes back also tells the credentials view which source to focus.
    const source = used.has(id) && status === 'healthy' && sourceWithoutKey(id, ofPlaybook);
    if (!source) return [];
    return [
      {
        code: 'credential-missing',
        severity: 'error',
        message: `${name} answers nothing without a key. Add its key in Settings > Credentials.`,
        target: { type: 'connection', id },
        fix: { view: 'credentials', focus: source },
      },
    ];
  });
}

/** Tools that their live connection no longer offers, or that the owner has switched off there. */
function findWithdrawnTools(
  resolved: readonly AuditedTool[],
  survey: ToolSurvey,
): ReadonlyMap<string, PlaybookIssue> {
  // `stepId` carries the tool's name as the playbook writes it, so that the answers below can be
  // matched to the audited tools.
  const entries = resolved.flatMap(({ name, via, connectionId }) =>
    via === 'mcp' && connectionId !== undefined
      ? { connectionId, toolName: nameOnConnection(survey, connectionId, name), stepId: name }
      : [],
  );
  const { unresolved } = mcpBridge.resolveRequiredTools(entries);
  return new Map(
    unresolved.flatMap(({ stepId: name, connectionId, reason }): [string, PlaybookIssue][] => {
      // The connection's own issue says it already.
      if (reason === 'connection_disconnected') return [];
      const label = resolveDeletedConnectionLabel(connectionId);
      const tool = bareMcpToolName(name, connectionId);
      // Any reason other than this one and the disconnection skipped above is reported as a
      // withdrawn tool.
      const isOff = reason === 'tool_disabled';
      return [
        [
          name,
          {
            code: isOff ? 'tool-switched-off' : 'tool-withdrawn',
            severity: 'warning',
            message: isOff
              ? `The tool "${tool}" of ${label} is switched off. Switch it on there, or take it out of the playbook.`
              : `${label} no longer offers the tool "${tool}". Choose another tool for the playbook.`,
            target: { type: 'tool', name },
            fix: { view: 'connections', focus: connectionId },
          },
        ],
      ];
    }),
  );
}

function missingTool({ name, connectionId }: AuditedTool): PlaybookIssue {
  const target = { type: 'tool', name } as const;
  // Without an id, no particular connection was ever named. With one, the tool did point to a
  // connection, and that connection is gone.
  if (connectionId === undefined) {
    return {
      code: 'tool-unresolved',
      severity: 'warning',
      message: `Nothing offers the tool "${name}". Connect the service that has it, or take it out of the playbook.`,
      target,
      fix: { view: 'connections' },
    };
  }
  const tool = bareMcpToolName(name, connectionId);
  return {
    code: 'tool-connection-missing',
    severity: 'warning',
    message: `The tool "${tool}" needs a connection that was removed. Add it again under Settings > Connections, or choose another tool in the workflow.`,
    target,
    fix: { view: 'editor' },
  };
}

/**
 * Tells the tools a playbook depends on from those a step merely may use. The compiled steps count
 * only if the playbook has no steps of its own. A compiled step with `toolName` "web_search" that
 * also allows "fetch_web" makes just the first one needed, unless `requiredTools` lists the
 * second.
 */
function neededTools({ requiredTools, steps, compiledPlan }: PlaybookShape): (name: string) => boolean {
  const compiled = steps.length === 0 ? (compiledPlan?.steps ?? []) : [];
  const needed = new Set([
    ...requiredTools,
    ...steps.map(({ tool }) => tool),
    ...compiled.map(({ toolName, optional }) => (optional ? undefined : toolName)),
  ]);
  return (name) => needed.has(name);
}
