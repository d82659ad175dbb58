import { isRecord } from '#shared/isRecord.ts';
import { labelFor, parseApprovalJsonText, type ArgPath } from '../../model/changes/approvalArgs.ts';
import { isLongText, Scalar, type FieldEvents } from './Scalar.tsx';

interface ApprovalRequestFieldsProps extends Partial<FieldEvents> {
  args: Record<string, unknown>;
  editing?: boolean;
}

const MAX_DEPTH = 16;
const ignore = () => {};

/** Every field of a request, to read or to change. */
export const ApprovalRequestFields = ({
  args,
  editing = false,
  onChange = ignore,
  onValidityChange = ignore,
}: ApprovalRequestFieldsProps) => (
  <div
    // Scrolled by keyboard as well.
    tabIndex={editing ? undefined : 0}
    className="-mx-1 max-h-[320px] overflow-auto p-1"
  >
    {Object.keys(args).length === 0 ? (
      <p className="text-ink-2">No fields supplied</p>
    ) : (
      <FieldTree value={args} path={[]} depth={0} {...{ editing, onChange, onValidityChange }} />
    )}
  </div>
);

interface FieldTreeProps extends FieldEvents {
  value: unknown;
  path: ArgPath;
  depth: number;
  editing: boolean;
}

function FieldTree({ value, path, depth, ...field }: FieldTreeProps) {
  if (depth > MAX_DEPTH) return <Note text="More nested fields are in the raw request." />;
  if (typeof value === 'string') {
    const structure = parseApprovalJsonText(value);
    if (structure) {
      return (
        <div className="space-y-1.5">
          <Note text="Structured text · sent as text" />
          <FieldTree value={structure} path={path} depth={0} {...field} />
        </div>
      );
    }
  }
  if (value === null || ['string', 'number', 'boolean'].includes(typeof value)) {
    return <Scalar value={value as string | number | boolean | null} path={path} {...field} />;
  }
  const entries: [string | number, unknown][] | undefined = Array.isArray(value)
    ? value.map((item, index) => [index, item])
    : isRecord(value)
      ? Object.entries(value)
      : undefined;
  if (!entries) return <Note text="This value is available in the raw request." />;
  if (entries.length === 0) return <Note text={Array.isArray(value) ? 'Empty list' : 'Empty group'} />;
  return (
    <dl className={depth > 0 || Array.isArray(value) ? 'space-y-2 border-l border-line pl-3' : 'space-y-2'}>
      {entries.map(([step, member]) => (
        <div
          key={step}
          className={
            isOneLine(member) ? 'flex items-baseline gap-4 @max-sm:flex-col @max-sm:gap-0.5' : 'space-y-1.5'
          }
        >
          <dt className="w-28 shrink-0 text-ink-3">{labelFor(step)}</dt>
          <dd className="min-w-0 flex-1">
            <FieldTree value={member} path={[...path, step]} depth={depth + 1} {...field} />
          </dd>
        </div>
      ))}
    </dl>
  );
}

const isOneLine = (value: unknown): boolean =>
  typeof value === 'string'
    ? !isLongText(value) && !parseApprovalJsonText(value)
    : value === null || typeof value !== 'object' || Object.keys(value).length === 0;

const Note = ({ text }: { text: string }) => <p className="text-small text-ink-3">{text}</p>;
