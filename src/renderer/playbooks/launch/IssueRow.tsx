/*
 * Shows one finding about a playbook as a row, with buttons for the fixes that can work where the
 * row stands. Each fix is mapped either to an address in the app or to a place in the playbook's
 * editor. That mapping decides both whether a button is offered and what handleFix does on a
 * click. Findings that come from a model are marked as AI and may also offer to apply a patch or
 * to ask for help, but never both.
 */
import { Sparkles } from 'lucide-react';
import type { PlaybookIssue, PlaybookIssueFix } from '#main/contracts/playbookChecks.ts';
import type { PlaybookSuggestion } from '#main/plans/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';

/** The sections of the editor that a fix can jump to. */
const SECTION_ANCHORS = new Set(['inputs', 'output', 'guardrails', 'credentials', 'schedule']);

/** What the check of a playbook has found, or a model's reading of it. */
type Issue = Pick<PlaybookIssue, 'message' | 'fix' | 'secondaryFix'> &
  Pick<PlaybookSuggestion, 'rationale' | 'origin' | 'proposedPatch'> & { severity: string };

/**
 * The label follows the target and, for some views, whether a focus is given: connections with a
 * focus reads "Reconnect", without one "Open Connections". In the editor only a known section
 * reads "Jump to"; any other focus, or none, reads "Edit".
 */
function fixLabel(fix: PlaybookIssueFix): string {
  if ('action' in fix) return 'Delete input';
  switch (fix.view) {
    case 'connections':
      return fix.focus ? 'Reconnect' : 'Open Connections';
    case 'credentials':
      return fix.focus ? 'Add in Settings' : 'Open Credentials';
    case 'agents':
      return 'Open Agents';
    case 'editor':
      return SECTION_ANCHORS.has(fix.focus ?? '') ? 'Jump to' : 'Edit';
  }
}

/** Undefined for what is put right in the playbook's editor. */
function addressOf(fix: PlaybookIssueFix): string | undefined {
  if ('action' in fix || fix.view === 'editor') return undefined;
  // The value is encoded because it goes into a query string: "a b" becomes focus=a%20b.
  const focus = fix.focus ? `focus=${encodeURIComponent(fix.focus)}` : '';
  if (fix.view === 'agents') return focus ? `/agents?${focus}` : '/agents';
  // With the view credentials and the focus above this gives
  // /settings?section=credentials&focus=a%20b. Without a focus the ampersand is left out as well.
  return `/settings?section=${fix.view}${focus && `&${focus}`}`;
}

export function handleFix(
  fix: PlaybookIssueFix,
  navigate: (address: string) => unknown,
  onEditorFocus?: (focus: string) => void,
): void {
  // An address wins over the editor. A fix in the editor needs both a focus and the callback to
  // have an effect, and an action such as deleting an input is not carried out here.
  const address = addressOf(fix);
  if (address) navigate(address);
  else if ('view' in fix && fix.focus) onEditorFocus?.(fix.focus);
}

interface IssueRowProps {
  issue: Issue;
  onFix: (fix: PlaybookIssueFix) => void;
  /** Elsewhere a fix that needs the editor would do nothing, and is not offered. */
  inEditor?: boolean;
  onAskAIToFix?: (issue: Issue) => void;
  onApplyPatch?: (issue: Issue) => void;
}

export function IssueRow({ issue, onFix, inEditor = false, onAskAIToFix, onApplyPatch }: IssueRowProps) {
  const isModels = issue.origin === 'llm';
  const isOffered = (fix: PlaybookIssueFix) => inEditor || addressOf(fix) !== undefined;
  // The secondary fix is put first, so the main one stands last in the row. Absent fixes are
  // removed before isOffered looks into them.
  const fixes = [issue.secondaryFix, issue.fix].filter((fix) => fix !== undefined).filter(isOffered);
  // A patch is offered only if the model proposed one and the caller can apply it.
  const apply = isModels && issue.proposedPatch ? onApplyPatch : undefined;
  // Asking is the last resort, for a model's finding with no main fix and no patch on offer. A
  // proposed patch that the caller cannot apply still leads here.
  const ask = isModels && !issue.fix && !apply ? onAskAIToFix : undefined;
  return (
    <li
      className={cn(
        'flex items-start gap-2.5 border-t border-line py-2.5 text-ui first:border-t-0',
        isModels && 'pl-2.5 shadow-[inset_2px_0_var(--accent)]',
      )}
    >
      <Pill
        tone={issue.severity === 'error' ? 'failed' : 'neutral'}
        className={cn(issue.severity !== 'error' && 'border border-line-2 bg-transparent')}
      >
        {isModels && <Sparkles />}
        {isModels ? 'AI' : issue.severity}
      </Pill>
      <div className="min-w-0 flex-1 wrap-anywhere">
        <p>{issue.message}</p>
        {issue.rationale && <p className="text-small text-ink-2">{issue.rationale}</p>}
      </div>
      {fixes.map((fix) => (
        <Button key={JSON.stringify(fix)} size="sm" onClick={() => onFix(fix)}>
          {fixLabel(fix)}
        </Button>
      ))}
      {apply && (
        <Button size="sm" title="Send a structured fix request to the planner" onClick={() => apply(issue)}>
          <Sparkles />
          Apply suggestion
        </Button>
      )}
      {ask && (
        <Button size="sm" onClick={() => ask(issue)}>
          Ask AI to Fix
        </Button>
      )}
    </li>
  );
}
