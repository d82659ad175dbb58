import { useContext, type ReactNode } from 'react';
import { ExactText } from '#renderer/ui/ExactText.tsx';
import { Letter } from '#renderer/ui/Letter.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { labelFor, parseApprovalJsonText, timeInWords, type ArgPath } from '#shared/approval/index.ts';
import { Members } from './Fact.tsx';
import { columnsOf, isLongText, linesOf } from './listsOfCall.ts';
import { NumberValue, RequestOfValuesContext } from './NumberValue.tsx';

export interface TextLook {
  /** Written to somebody outside. */
  isOutgoing?: boolean | undefined;
  isCode?: boolean | undefined;
}

interface ReadValueProps extends TextLook {
  value: unknown;
  label: string;
  depth?: number;
  /** Where it stands among the arguments. */
  path?: ArgPath | undefined;
  /** What is written, however short: it stands for itself. */
  isWords?: boolean;
}

const WHOLE: ArgPath = [];

/** One value of a request, to be read. */
export function ReadValue({
  value,
  label,
  depth = 0,
  path = WHOLE,
  isWords = false,
  ...look
}: ReadValueProps) {
  const { names } = useContext(RequestOfValuesContext);
  if (value === null || value === undefined) return <span className="text-ink-3">Not set</span>;
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  if (typeof value === 'number') return <NumberValue value={value} path={path} />;
  const time = isWords ? undefined : timeInWords(value);
  if (time) return time;
  const structure = typeof value === 'string' ? parseApprovalJsonText(value) : value;
  if (typeof structure === 'object' && structure !== null && !look.isCode) {
    const lines = linesOf(structure);
    // The items of one request keep their places.
    // eslint-disable-next-line react/no-array-index-key
    if (lines) return lines.map((line, place) => <Addresses key={place} text={line} isLine />);
    const read = (member: unknown, step: string | number) => (
      <ReadValue value={member} label={labelFor(step)} depth={depth + 1} path={[...path, step]} {...look} />
    );
    const columns = columnsOf(structure);
    if (columns) return <Rows rows={structure as Record<string, unknown>[]} {...{ columns, read, label }} />;
    return (
      <Members value={structure} depth={depth}>
        {read}
      </Members>
    );
  }
  const text = String(value as string | number);
  if (text === '') return <span className="text-ink-3">Empty text</span>;
  const name = !isWords && Object.hasOwn(names, text) ? names[text] : undefined;
  if (name) return <PlainText text={name} label={label} />;
  return isWords || isLongText(text) ? (
    <LongText text={text} label={label} {...look} />
  ) : (
    <Addresses text={text} />
  );
}

interface RowsProps {
  rows: readonly Record<string, unknown>[];
  columns: readonly string[];
  label: string;
  read: (value: unknown, column: string) => ReactNode;
}

/** Many things of one kind, which are compared with each other. */
const Rows = ({ rows, columns, label, read }: RowsProps) => (
  <table aria-label={label} className="w-full rounded-2 bg-sheet text-left">
    <thead className="text-small text-ink-3">
      <tr>
        {columns.map((column) => (
          <th key={column} scope="col" className="border border-line px-2 py-0.5 font-normal">
            {labelFor(column)}
          </th>
        ))}
      </tr>
    </thead>
    <tbody>
      {rows.map((row, place) => (
        // The rows of one request keep their places.
        // eslint-disable-next-line react/no-array-index-key
        <tr key={place}>
          {columns.map((column) => (
            <td key={column} className="border border-line px-2 py-0.5 align-baseline wrap-anywhere">
              {row[column] != null && read(row[column], column)}
            </td>
          ))}
        </tr>
      ))}
    </tbody>
  </table>
);

const MOST_LINES = 12;
const MOST_CHARS = 600;

/** What Tavrin says of a request. */
export const PlainText = ({ text, label }: { text: string; label: string }) =>
  text.length > MOST_CHARS || text.split('\n').length > MOST_LINES ? (
    <LongText text={text} label={label} />
  ) : (
    <span className="wrap-anywhere whitespace-pre-wrap">
      <ExactText>{text}</ExactText>
    </span>
  );

function LongText({ text, label, isOutgoing, isCode }: TextLook & { text: string; label: string }) {
  if (isOutgoing && !isCode) {
    return (
      <Letter label={label} className="max-h-none">
        {text}
      </Letter>
    );
  }
  return (
    <div
      role="group"
      aria-label={label}
      // Scrolled by keyboard as well.
      tabIndex={0}
      className={cn(
        'max-h-88 overflow-auto rounded-2 border border-line bg-sheet px-3 py-2 wrap-anywhere whitespace-pre-wrap',
        isCode && 'font-mono text-small',
      )}
    >
      <ExactText>{text}</ExactText>
    </div>
  );
}

const NAMED = /^(?<name>[^<>]*[^<>\s])\s*<(?<address>[^<>\s]+@[^<>\s]+)>$/;

/** It may look just like one of those in which addresses are written. */
const UNUSUAL = /[^\x20-\x7e]/u;

/** Every recipient in full and on a line of its own. A text that is no list of addresses stays as it is. */
export function Addresses({ text, isLine = false }: { text: string; isLine?: boolean }) {
  const parts = isLine ? [text] : text.split(/,\s+/);
  if (!parts.every((part) => part.includes('@'))) {
    return <span className={cn('wrap-anywhere whitespace-pre-wrap', isLine && 'block')}>{text}</span>;
  }
  return parts.map((part, index) => {
    const { name, address = part } = NAMED.exec(part)?.groups ?? {};
    const [unusual] = UNUSUAL.exec(address) ?? [];
    return (
      // The recipients of one message keep their places.
      // eslint-disable-next-line react/no-array-index-key
      <span key={index} className="block wrap-anywhere">
        {/* A name that looks like an address would be taken for the one that gets the message. */}
        {name && !name.normalize('NFKC').includes('@') && <b>{name}</b>} {address}
        {unusual && <span className="text-small text-needs-ink"> Holds an unusual letter: “{unusual}”</span>}
      </span>
    );
  });
}
