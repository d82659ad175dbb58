import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';

/** One entry of the rail or of a section in it. */
export interface NavItem {
  id: string;
  label: string;
  icon: LucideIcon;
  /** Where a click leads. */
  path: string;
  /** Extra words that find the entry by search. */
  keywords?: string[];
  /** A longer explanation, shown in the tooltip. */
  description?: string;
  /** A second line under the label. */
  hint?: string;
  /** Drawn instead of the icon. */
  avatar?: { avatar: string | null; name: string };
  /** Drawn instead of an icon that many entries would share. */
  initial?: string;
  unread?: true;
  /** How many questions wait for the owner. */
  alert?: number;
  /** Something behind the entry waits for the owner. */
  needsInput?: true;
  /** Leads to an area with a sub-panel. */
  opensPanel?: true;
  /** On the first entry of a section: the section's heading. */
  sectionLabel?: string;
  sectionAction?: {
    label: string;
    /** For the collapsed rail, where no heading says what is added. */
    icon: LucideIcon;
    /** Opens the popover, or closes it again. */
    onSelect: () => void;
    /** Present while it is open. */
    popover: ReactNode;
  };
  /** Draws the section's heading only. */
  sectionHeaderOnly?: true;
  menu?: { label: string; content: ReactNode };
}

export interface NavGroup {
  heading: string;
  items: NavItem[];
}
