import { Copy, Minus, Move, Palette, Pencil, Plus, Type, type LucideIcon } from 'lucide-react';
import {
  buildCopilotChanges,
  describeDocOp,
  type OperationIcon,
} from '../../model/changes/documentOperations.ts';
import { CopilotChangeList } from './ChangeList.tsx';
import { oldTextMapFromContent, type DocumentEdit } from './documentEdit.ts';
import { EditSteps } from './EditSteps.tsx';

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
  if (content === undefined) {
    const steps = operations.map((operation) => {
      const { icon, title, preview } = describeDocOp(operation);
      return { icon: icons[icon], title, preview };
    });
    return <EditSteps summary={summary} steps={steps} />;
  }
  const oldTexts = oldTextMapFromContent(content);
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
