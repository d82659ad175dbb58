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
  attention: AttentionItem[];
  actions: QuickAction[];
}

/** One thing that the owner may not know yet. */
export interface AdviceLine {
  id: string;
  headline: string;
  body: string;
  actionLabel: string;
  href: string;
}
