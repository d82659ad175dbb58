/*
 * Reduces a loosely typed edit to steps with an icon and a title, which EditSteps renders. Every
 * operation is normalised first, so a malformed entry still shows up as a step.
 */
import {
  ArrowUpDown,
  Copy,
  Minus,
  Move,
  Palette,
  Pencil,
  Plus,
  Trash2,
  Type,
  type LucideIcon,
} from 'lucide-react';
import { isRecord } from '#shared/isRecord.ts';
import { EditSteps } from './ChangeList.tsx';
import { describeSlideOp, type SlideOperation } from './slideOperations.ts';

/**
 * Keyed by operation name; a name that isn't listed gets the pencil.
 */
const OP_ICON = new Map<string, LucideIcon>([
  ['rewrite_text', Type],
  ['format_text', Palette],
  ['update_element', Move],
  ['remove_element', Minus],
  ['add_element', Plus],
  ['add_slide', Plus],
  ['duplicate_slide', Copy],
  ['delete_slide_by_id', Trash2],
  ['reorder_slide', ArrowUpDown],
  ['change_theme', Palette],
]);

const toOperation = (value: unknown): SlideOperation => {
  const operation = isRecord(value) ? value : {};
  // The checked op is written after the spread so that it replaces one that isn't a string. An
  // entry that is no record becomes just { op: 'Unknown change' }.
  return { ...operation, op: typeof operation.op === 'string' ? operation.op : 'Unknown change' };
};

/** An edit of slides or of a spreadsheet. */
export function SlideEditApprovalBody({ edit }: { edit: Record<string, unknown> }) {
  const operations = (Array.isArray(edit.operations) ? edit.operations : []).map(toOperation);
  return (
    <EditSteps
      summary={edit.summary}
      steps={operations.map((operation) => ({
        icon: OP_ICON.get(operation.op) ?? Pencil,
        title: describeSlideOp(operation),
      }))}
    />
  );
}
