/*
 * Shows a small button whose tooltip explains how the cards on Home were picked, and whose menu
 * changes the order or asks for a new ranking. The explanation is computed from the selection the
 * parent passes in: its selected and overflowing cards are tallied by group and listed beneath the
 * limits. The order belongs to the parent and goes back up through a callback. The refresh is a
 * mutation run here, and once it has ended the list queries are invalidated so that the page reads
 * them anew.
 */
import { ArrowDownWideNarrow, RefreshCw } from 'lucide-react';
import type { ComponentProps } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Menu, MenuChoice, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';
import { DEFAULT_HOME_SURFACE_LIMITS, type HomeSelection } from '#shared/home/index.ts';
import { SORTS, type BriefingFilter } from './feedFilter.ts';

const TITLE = 'How Home prioritized this view';
/**
 * The numbers in the text come from the shared defaults, so a change there changes the explanation
 * with it.
 */
const { ordinaryPerGroup, ordinaryTotal } = DEFAULT_HOME_SURFACE_LIMITS;
/**
 * Ends with a full stop because one of the two sentences built from it stops there, while the
 * other goes on with a new sentence about critical cards.
 */
const LIMITS = `up to ${ordinaryPerGroup} ordinary cards per Program and ${ordinaryTotal} ordinary cards overall, counting decisions and Program work together.`;

interface ExplainedGroup {
  groupKey: string;
  label: string;
  shown: number;
  /**
   * Part of shown, not added to it: three cards of which one is critical give shown 3 and critical
   * 1.
   */
  critical: number;
  /**
   * Cards of the group that were left out of the view; stays 0 when the group has no overflow
   * entry.
   */
  more: number;
}

/**
 * Tallies by group in two passes over one map, so a group with both shown and left-out cards gets
 * a single line. One that appears in overflow alone still gets its line, with 0 shown.
 */
export function explainGroups({ selected, overflow }: HomeSelection<unknown>): ExplainedGroup[] {
  const groups = new Map<string, ExplainedGroup>();
  const groupOf = (groupKey: string, label: string) => {
    // The first label met for a key is the one that stays. The object returned is the one in the
    // map, so callers count by changing it in place.
    const group = groups.get(groupKey) ?? { groupKey, label, shown: 0, critical: 0, more: 0 };
    groups.set(groupKey, group);
    return group;
  };
  for (const { groupKey, groupLabel, critical } of selected) {
    // Cards without a group label get no line, so the lines can add up to less than the number of
    // cards in view.
    if (!groupLabel) continue;
    const group = groupOf(groupKey, groupLabel);
    group.shown++;
    if (critical) group.critical++;
  }
  // Assigned, not added up: overflow brings a finished count, and a second entry for the same key
  // would replace the first.
  for (const { groupKey, groupLabel, count } of overflow) groupOf(groupKey, groupLabel).more = count;
  // Ties on shown go to the group with more left out, and then to the label in alphabetical order,
  // so the list does not depend on the order of the cards.
  return [...groups.values()].toSorted(
    (a, b) => b.shown - a.shown || b.more - a.more || a.label.localeCompare(b.label),
  );
}

interface HomeRankingExplanationProps {
  selection: HomeSelection<unknown>;
  /** The owner sees all there is. */
  expanded?: boolean;
}

function HomeRankingExplanation({ selection, expanded = false }: HomeRankingExplanationProps) {
  const groups = explainGroups(selection);
  // Asks the cards themselves and not the groups, since a critical card without a label is missing
  // from those.
  const hasCritical = selection.selected.some(({ critical }) => critical);
  return (
    <div className="w-72 max-w-full space-y-2 py-1 text-ui text-ink-2">
      <b className="block text-title text-ink">{TITLE}</b>
      <p>
        Overdue and due-soon decisions and urgent Program work come first. Decisions waiting on you and the
        rest of your Programs&apos; work are then ordered together by one score, your feedback, and recency.
      </p>
      <p className="rounded-2 bg-well p-2">
        {expanded
          ? `You expanded the view. The default view shows ${LIMITS}`
          : `Home shows ${LIMITS} Critical cards can exceed those limits.`}
      </p>
      {groups.length > 0 && (
        <ul className="text-ink">
          {groups.map(({ groupKey, label, shown, critical, more }) => (
            <li key={groupKey} className="flex gap-3 py-0.5">
              <span className="min-w-0 flex-1 truncate">{label}</span>
              <span className="text-ink-2">
                {shown} shown{more > 0 && ` · ${more} more`}
                {critical > 0 && ` · ${critical} critical`}
              </span>
            </li>
          ))}
        </ul>
      )}
      <p>
        An RFP match score improves its order among opportunities. It does not make that opportunity critical.
        {!hasCritical && ' No cards in this view are marked critical.'}
      </p>
      <p className="border-t border-line pt-2">Click to change the order or refresh the ranking.</p>
    </div>
  );
}

/** Explains the order while it is pointed at or has the focus. What it opens is spread on the button. */
const ExplainedButton = ({
  selection,
  expanded,
  ...rest
}: HomeRankingExplanationProps & ComponentProps<typeof Button>) => (
  <Tooltip
    side="bottom"
    align="end"
    text={<HomeRankingExplanation selection={selection} expanded={expanded ?? false} />}
  >
    <Button variant="quiet" size="sm" aria-label={TITLE} {...rest} className="w-7 px-0">
      <ArrowDownWideNarrow className="size-4!" />
    </Button>
  </Tooltip>
);

interface HomeRankingProps extends HomeRankingExplanationProps {
  sort: BriefingFilter['sort'];
  onSort: (sort: BriefingFilter['sort']) => void;
}

/**
 * Takes out what the menu needs; the rest, selection and expanded, goes on to the button for its
 * tooltip.
 */
export function HomeRanking({ sort, onSort, ...explained }: HomeRankingProps) {
  const workspaceId = useActiveProjectId();
  const { home, feed } = api.useUtils();
  const rerank = api.feed.rerank.useMutation({
    onSuccess: ({ updated }) =>
      void toast.success(updated > 0 ? 'Ranked again' : 'The order is up to date already'),
    onError: toastError,
    // Runs after a failure as well as after a success. Both queries are invalidated because
    // decisions and feed items are read separately but ranked into one view.
    onSettled: () => void Promise.all([home.decisionStack.invalidate(), feed.listItems.invalidate()]),
  });
  return (
    <Menu align="end" trigger={<ExplainedButton {...explained} pending={rerank.isPending} />}>
      <MenuChoice label="Order" options={SORTS} value={sort} onValueChange={onSort} />
      <MenuSeparator />
      <MenuItem icon={RefreshCw} onSelect={() => rerank.mutate({ workspaceId })}>
        Refresh the ranking
      </MenuItem>
    </Menu>
  );
}
