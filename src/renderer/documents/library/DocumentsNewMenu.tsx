/*
 * Builds the menu for making or importing a document, optionally inside a given folder. It makes
 * nothing itself: each item hands its choice to the document actions, with the folder where the
 * action takes one. Some items appear only if their start is registered, and the one for
 * organizations also needs the user to have one.
 */
import {
  Building2,
  ChevronDown,
  FileText,
  FolderPlus,
  LayoutTemplate,
  Plus,
  Presentation,
  Scissors,
  Sparkles,
  Table2,
  Upload,
  type LucideIcon,
} from 'lucide-react';
import { useHasOrganization } from '#renderer/sharing/queries.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Menu, MenuItem, MenuLabel, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { useDocumentActions } from './documentActions.ts';
import { DOCUMENT_STARTS, type StartKind } from './documentStarts.ts';

export function DocumentsNewMenu({
  folder = null,
  compact = false,
}: {
  /**
   * Null means no folder in particular; the menu then has no heading, and a new folder is
   * requested with an empty parent path.
   */
  folder?: string | null;
  /**
   * For tight places: a small, quiet button without the arrow.
   */
  compact?: boolean;
}) {
  const { onStart, onCreateArtifact, onImport, onCreateFolder } = useDocumentActions();
  const hasOrganization = useHasOrganization();
  // Yields nothing when the kind has no entry in DOCUMENT_STARTS, so callers can place the result
  // straight into the menu. The separator above “Start blank” checks the same entries, so it does
  // not open the menu with a line above nothing.
  const start = (kind: StartKind, icon: LucideIcon, label: string) =>
    DOCUMENT_STARTS[kind] && (
      <MenuItem icon={icon} onSelect={() => onStart(kind, folder)}>
        {label}
      </MenuItem>
    );
  return (
    <Menu
      align="end"
      trigger={
        <Button data-tour="new-document" variant={compact ? 'quiet' : 'accent'} size={compact ? 'sm' : 'md'}>
          <Plus />
          New
          {!compact && <ChevronDown className="size-3.5!" />}
        </Button>
      }
    >
      {folder && <MenuLabel>New in {folder}</MenuLabel>}
      {start('ai', Sparkles, 'Draft with AI…')}
      {start('tailor', Scissors, 'Tailor a document…')}
      {(DOCUMENT_STARTS.ai ?? DOCUMENT_STARTS.tailor ?? folder) && <MenuSeparator />}
      <MenuLabel>Start blank</MenuLabel>
      <MenuItem icon={FileText} onSelect={() => onCreateArtifact('document', folder)}>
        Text document
      </MenuItem>
      <MenuItem icon={Table2} onSelect={() => onCreateArtifact('spreadsheet', folder)}>
        Spreadsheet
      </MenuItem>
      <MenuItem icon={Presentation} onSelect={() => onCreateArtifact('slides', folder)}>
        Slide deck
      </MenuItem>
      {start('template', LayoutTemplate, 'From a template…')}
      <MenuSeparator />
      <MenuItem icon={Upload} onSelect={onImport}>
        Import a file…
        <span className="ml-auto pl-3 text-small text-ink-3">or drop it here</span>
      </MenuItem>
      {hasOrganization && start('organization', Building2, 'From your organization…')}
      <MenuItem icon={FolderPlus} onSelect={() => onCreateFolder(folder ?? '')}>
        New folder
      </MenuItem>
    </Menu>
  );
}
