/** What a quick action does when it is pressed. */
export type QuickActionBehavior =
  | { kind: 'navigate'; path: string }
  | { kind: 'prefill_chat'; text: string }
  | { kind: 'playbook_picker' }
  | { kind: 'open_command_palette' };

export interface QuickAction {
  id: string;
  icon: string;
  title: string;
  subtitle: string;
  /** Clicks are counted by it. */
  category: string;
  badge?: number;
  behavior: QuickActionBehavior;
}

export interface AttentionItem {
  id: string;
  icon: string;
  label: string;
  count: number;
  href: string;
}

/** What the chat offers before a conversation. */
export interface Homepage {
  maturity: 'empty' | 'growing' | 'active';
  attention: AttentionItem[];
  actions: QuickAction[];
  generatedAt: string;
}

/** The id of the line that stands for a workspace with nothing in its way. */
export const ALL_SET = 'all-set';

/** What keeps the workspace from working, or one thing that the owner may not know yet. */
export interface AdviceLine {
  id: string;
  kind: 'blocker' | 'education';
  headline: string;
  body: string;
  actionLabel: string;
  href: string;
  icon: string;
  /** Lower is more urgent. */
  priority: number;
}
