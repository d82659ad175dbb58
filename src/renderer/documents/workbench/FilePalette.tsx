/*
 * Filters and ranks the documents against the typed text on each render, then splits them into
 * open and other files for the command dialog. Every document gets a distance; infinite ones are
 * dropped and the smallest come first.
 */
import { useState } from 'react';
import { shortcutLabel } from '#renderer/shell/shortcuts.ts';
import { CommandDialog } from '#renderer/ui/CommandDialog.tsx';
import { Kbd } from '#renderer/ui/Kbd.tsx';
import { isDocument, type ListedDocument } from '../library/documentList.ts';
import { iconOf } from '../library/marks.tsx';

/** Of a group. The others are found by typing on. */
const MOST_SHOWN = 100;

interface FilePaletteProps {
  artifacts: readonly ListedDocument[];
  openTabIds: ReadonlySet<string>;
  onSelect: (id: string) => void;
  onClose: () => void;
}

/** Opens a document by a part of its name, its folder or its id. */
export function FilePalette({ artifacts, openTabIds, onSelect, onClose }: FilePaletteProps) {
  const [typed, setTyped] = useState('');
  const query = typed.trim().toLowerCase();
  // An empty query is found at 0 in every text, so all documents match, and the stable sort keeps
  // their given order.
  const matches = artifacts
    .filter(isDocument)
    .map((doc) => ({ doc, distance: distanceOf(doc, query) }))
    .filter(({ distance }) => distance < Infinity)
    .toSorted((a, b) => a.distance - b.distance);
  // The groups are split before they are cut, so many open files cannot crowd out the others.
  const entries = (areOpen: boolean) =>
    matches
      .filter(({ doc }) => openTabIds.has(doc.id) === areOpen)
      .slice(0, MOST_SHOWN)
      .map(({ doc }) => ({
        id: doc.id,
        label: doc.name,
        hint: doc.folder,
        icon: iconOf(doc),
        run: () => onSelect(doc.id),
      }));

  return (
    <CommandDialog
      {...{ typed, onClose }}
      onType={setTyped}
      description="Search for a command to run..."
      placeholder="Open file in workbench..."
      emptyText="No files found."
      groups={[
        { heading: 'Open files', entries: entries(true) },
        { heading: 'All files', entries: entries(false) },
      ]}
      footer={
        <>
          <span>
            <Kbd keys="Enter" /> open in tab
          </span>
          <span className="ml-auto">
            <Kbd keys={shortcutLabel('p')} /> files
          </span>
          <span>
            <Kbd keys={shortcutLabel('k')} /> commands
          </span>
        </>
      }
    />
  );
}

/** 0 is best, Infinity no match. The typed characters may stand apart, but not in an id, which holds nearly all of them. */
function distanceOf({ name, folder, id }: ListedDocument, query: string): number {
  const text = `${name} ${folder ?? ''}`.toLowerCase();
  // The earlier the match, the better: "bak" in "menu bakery" gives 5. The id comes last, so a
  // match there ranks behind one at the start of the name.
  const whole = `${text} ${id.toLowerCase()}`.indexOf(query);
  if (whole >= 0) return whole;
  let position = -1;
  for (const character of query) {
    // Searching from the next position keeps the characters in order and makes a doubled letter
    // need two places.
    position = text.indexOf(character, position + 1);
    if (position < 0) return Infinity;
  }
  // The 1000 ranks scattered matches behind whole ones found before that position. "mby" in "menu
  // bakery" ends at 10 and starts at 0, which gives 1010; a tighter spread gives less.
  return 1000 + position - text.indexOf(query.charAt(0));
}
