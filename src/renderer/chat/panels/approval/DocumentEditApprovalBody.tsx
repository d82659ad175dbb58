import { Copy, Minus, Move, Palette, Pencil, Plus, Type, type LucideIcon } from 'lucide-react';
import { isRecord } from '#shared/isRecord.ts';
import {
  buildCopilotChanges,
  describeDocOp,
  inlineText,
  type DocumentOperation,
  type OperationIcon,
} from '../../model/changes/documentOperations.ts';
import { CopilotChangeList, EditSteps } from './ChangeList.tsx';
import { isSlideEditArgs } from './slideOperations.ts';

const icons: Record<OperationIcon, LucideIcon> = {
  text: Type,
  palette: Palette,
  plus: Plus,
  minus: Minus,
  copy: Copy,
  move: Move,
  pencil: Pencil,
};

interface DocumentEditApprovalBodyProps {
  edit: DocumentEdit;
  /** The document as it is stored now. */
  content?: string | undefined;
}

/** An edit of a document's blocks. */
export function DocumentEditApprovalBody({
  edit: { operations, summary },
  content,
}: DocumentEditApprovalBodyProps) {
  const quotesAll = operations.every(({ find }) => typeof find === 'string');
  if (content === undefined && !quotesAll) {
    const steps = operations.map((operation) => {
      const { icon, title, preview } = describeDocOp(operation);
      return { icon: icons[icon], title, preview };
    });
    return <EditSteps summary={summary} steps={steps} />;
  }
  const oldTexts = oldTextMapFromContent(content ?? '');
  return (
    <div className="space-y-2">
      {summary && <p className="font-medium wrap-anywhere">{summary}</p>}
      <CopilotChangeList
        changes={buildCopilotChanges(operations, (id) => oldTexts.get(id) ?? '')}
        count={operations.length}
      />
    </div>
  );
}

type Args = Record<string, unknown>;

/** A request's changes to the blocks of a document. */
export interface DocumentEdit {
  operations: DocumentOperation[];
  summary?: string;
  artifactId?: string;
}

const isOperation = (value: unknown): value is DocumentOperation =>
  isRecord(value) && typeof value.op === 'string';

/** Undefined for a request that changes no document's text. */
export function documentEditOf(toolName: string, args: Args): DocumentEdit | undefined {
  if (toolName === 'patch_document') return wordEditOf(args);
  if (toolName !== 'edit' || !isRecord(args.patch) || isSlideEditArgs(toolName, args)) return undefined;
  const { operations, summary, artifactId } = args.patch;
  // A card must not leave out what it can't read.
  if (!Array.isArray(operations) || !operations.every(isOperation)) return undefined;
  return {
    operations,
    ...(typeof summary === 'string' && { summary }),
    ...(typeof artifactId === 'string' && { artifactId }),
  };
}

/** A Word file has no blocks: each change quotes its passage. */
function wordEditOf({ ops }: Args): DocumentEdit | undefined {
  if (!Array.isArray(ops) || !ops.every(isRecord)) return undefined;
  return { operations: ops.map(({ find, replacement }) => ({ op: 'replace', find, content: replacement })) };
}

/** The text that each block of a stored document has now, by id. Empty for content that can't be read. */
export function oldTextMapFromContent(content: string): Map<string, string> {
  const texts = new Map<string, string>();
  const visit = (blocks: unknown): void => {
    if (!Array.isArray(blocks)) return;
    for (const block of blocks.filter(isRecord)) {
      if (typeof block.id === 'string') texts.set(block.id, inlineText(block.content));
      visit(block.children);
    }
  };
  try {
    const parsed: unknown = JSON.parse(content);
    visit(isRecord(parsed) ? parsed.blocks : parsed);
  } catch {
    // Then every change shows only its new text.
  }
  return texts;
}
