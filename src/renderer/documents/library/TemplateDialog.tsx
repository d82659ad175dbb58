/*
 * Shows a dialog of ready-made documents and creates the one that is picked. A press on a template
 * sends its name, type, folder and Markdown text through the create mutation, while the leads row
 * calls a procedure that installs more than a document. Both mutations take a follow-up function
 * from fromHere when they start and end in the same open step, which closes the dialog and offers
 * the way to the new document. While either is pending, the whole list is disabled, so a second
 * press cannot create a second document.
 */
import { ChartColumn, Contact, NotebookPen, Receipt, type LucideIcon } from 'lucide-react';
import { useNavigate } from 'react-router';
import { fromHere, type LeadOn } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { documentPath } from './documentActions.ts';
import type { StartProps } from './documentStarts.ts';

/**
 * The name serves as row title, React key, document name and first heading, so names must differ:
 * Quote is created with content that starts "# Quote", a blank line, then "## What we will do".
 * With as const each type stays a literal rather than a plain string.
 */
const TEMPLATES = [
  {
    icon: Receipt,
    name: 'Quote',
    description: 'What you will do, what it costs, and on which terms.',
    type: 'document',
    body: '## What we will do\n\n## Price\n\n| Item | Quantity | Price |\n|---|---|---|\n| | | |\n| Total | | |\n\n## When\n\n## Terms',
  },
  {
    icon: NotebookPen,
    name: 'Meeting notes',
    description: 'Who was there, what was decided, who does what next.',
    type: 'note',
    body: '## Who was there\n\n## What was said\n\n## Decisions\n\n## Next steps\n\n| What | Who | By when |\n|---|---|---|\n| | | |',
  },
  {
    icon: ChartColumn,
    name: 'Status report',
    description: 'What is done, what is stuck, what comes next.',
    type: 'report',
    body: '## In short\n\n## Done\n\n## Stuck\n\n## Next',
  },
] as const;

export function TemplateDialog({ folder, onClose }: StartProps) {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const utils = api.useUtils();
  const open = (id: string, leadOn: LeadOn) => {
    onClose();
    leadOn('Document created', () => void navigate(documentPath(id)));
  };
  // What onMutate returns is handed to onSuccess as its third argument; that is how leadOn, made
  // at the press, reaches open after the answer.
  const create = api.artifacts.create.useMutation({
    onMutate: fromHere,
    onSuccess: ({ id }, _sent, leadOn) => open(id, leadOn),
    onError: toastError,
  });
  const leads = api.artifactBindings.installLeads.useMutation({
    onMutate: fromHere,
    onSuccess({ artifactId }, _sent, leadOn) {
      // Installing the leads also adds an agent and workflows, so the cached lists of both are
      // marked stale. Neither refresh is awaited, so opening the sheet does not wait for them.
      void utils.agents.invalidate();
      void utils.playbooks.invalidate();
      open(artifactId, leadOn);
    },
    onError: toastError,
  });

  return (
    <Dialog open onOpenChange={onClose} title="Start from a template">
      <fieldset disabled={create.isPending || leads.isPending} className="grid gap-2">
        {TEMPLATES.map(({ icon, name, description, type, body }) => (
          <JobRow
            key={name}
            {...{ icon, description }}
            title={name}
            onClick={() =>
              create.mutate({ workspaceId, name, type, folder, content: `# ${name}\n\n${body}` })
            }
          />
        ))}
        <JobRow
          icon={Contact}
          title="Leads"
          description="A sheet of sample leads. It also adds an agent and the workflows that work on it."
          onClick={() => leads.mutate({ workspaceId })}
        />
      </fieldset>
    </Dialog>
  );
}

interface JobRowProps {
  icon: LucideIcon;
  title: string;
  description: string;
  onClick: () => void;
}

function JobRow({ icon: Icon, title, description, onClick }: JobRowProps) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="flex items-start gap-3 rounded-2 bg-well p-3 text-left text-ui hover:bg-selected disabled:opacity-50"
    >
      <Icon className="mt-0.5 text-ink-2" />
      <span className="grid gap-0.5">
        <span className="font-semibold">{title}</span>
        <span className="text-ink-2">{description}</span>
      </span>
    </button>
  );
}
