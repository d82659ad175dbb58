/*
 * Builds one button of a card's row; `more` is spread last, so a caller can replace defaults such
 * as the role.
 */
import type { WorkItemAction } from '../../WorkItemActions.tsx';

export type Row = (WorkItemAction | false)[];

export const typed = (
  id: string,
  label: string,
  disabled: boolean,
  onClick: () => unknown,
  more: Partial<WorkItemAction> = {},
): WorkItemAction => ({
  id,
  role: 'typed',
  label,
  enabled: !disabled,
  onClick: () => void onClick(),
  ...more,
});
export const PRIMARY = { primary: true };
