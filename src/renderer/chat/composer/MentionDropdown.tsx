/*
 * Draws the grouped list of things that a message can mention. It filters the candidates with
 * mentionGroups and gives the rows one running number across all groups, which is how the parent's
 * selectedIndex finds its row. It holds no state: hovering and picking are reported through the
 * callbacks.
 */
import { BookOpen, Bot, FileText, Library, ListChecks, Scale, Sparkles, type LucideIcon } from 'lucide-react';
import {
  mentionGroups,
  type Mention,
  type MentionCandidates,
  type MentionTrigger,
  type MentionType,
} from './mentions.ts';
import { optionId, PickList, PickListHeader, PickListItem } from './PickList.tsx';

/**
 * The candidate arrays come in as single props and are gathered again by the rest parameter below.
 */
interface MentionDropdownProps extends MentionCandidates {
  id?: string;
  trigger: MentionTrigger['type'];
  /** "@" offers every kind, not only agents. */
  unifiedMentions?: boolean;
  query: string;
  onSelect: (mention: Mention) => void;
  selectedIndex: number;
  onSelectedIndexChange: (index: number) => void;
}

/**
 * Keyed by every MentionType, so a new type does not compile until it has a label and an icon
 * here. The chips in the composer use it too.
 */
export const MENTION_KINDS: Readonly<Record<MentionType, [label: string, icon: LucideIcon]>> = {
  agent: ['Agents', Bot],
  artifact: ['Documents', FileText],
  playbook: ['Workflows', BookOpen],
  guideline: ['Guidelines', Scale],
  context_file: ['Knowledge', Library],
  todo: ['To-dos', ListChecks],
  skill: ['Skills', Sparkles],
};

/** What a message can refer to, while it is typed. */
export function MentionDropdown({
  id,
  trigger,
  unifiedMentions = false,
  query,
  onSelect,
  selectedIndex,
  onSelectedIndexChange,
  ...candidates
}: MentionDropdownProps) {
  // Groups without a match are already left out, so no heading stands over an empty group.
  const groups = mentionGroups(trigger, query, candidates, unifiedMentions);
  // Maps each item object to its place in the whole list. With two documents and one workflow the
  // places are 0, 1 and 2, so the workflow has 2 although it comes first in its group.
  const places = new Map(groups.flatMap(({ items }) => items).map((item, index) => [item, index]));
  return (
    <PickList id={id} label="Mention">
      {places.size === 0 && (
        <p className="px-2.5 py-1.5 text-ink-2">
          No matches for "{trigger}
          {query}"
        </p>
      )}
      {groups.map(({ type, items }) => {
        const [label, Icon] = MENTION_KINDS[type];
        return (
          <div key={type} role="group" aria-label={label}>
            <PickListHeader>{label}</PickListHeader>
            {items.map((item) => {
              // The map was built from these same objects, so the fallback only satisfies the
              // type.
              const at = places.get(item) ?? 0;
              return (
                <PickListItem
                  key={item.id}
                  id={optionId(id, at)}
                  selected={at === selectedIndex}
                  onPick={() => onSelect({ type: item.type, id: item.id, name: item.name })}
                  onHighlight={() => onSelectedIndexChange(at)}
                >
                  <span className="flex items-center gap-2.5">
                    <Icon className="text-ink-2" />
                    <span className="min-w-0 flex-1 truncate">{item.name}</span>
                    {item.detail && (
                      <span className="max-w-28 truncate text-small text-ink-3">{item.detail}</span>
                    )}
                  </span>
                </PickListItem>
              );
            })}
          </div>
        );
      })}
    </PickList>
  );
}
