import { Button } from '#renderer/ui/Button.tsx';
import { RawValue } from '../results/RawValue.tsx';
import { ChatCard } from './ChatCard.tsx';
import type { PanelProps } from './panelProps.ts';
import { CircleAlert } from 'lucide-react';

interface GenericFallbackPanelProps extends Pick<PanelProps, 'props' | 'onCancel'> {
  panelType: string;
}

/** A panel that this window can't draw. The owner can still get past it. */
export const GenericFallbackPanel = ({ panelType, props, onCancel }: GenericFallbackPanelProps) => (
  <ChatCard
    icon={<CircleAlert />}
    title={`Unknown panel: ${panelType}`}
    actions={
      <Button size="sm" onClick={onCancel}>
        Dismiss
      </Button>
    }
  >
    <RawValue value={props} className="max-h-[200px]" />
  </ChatCard>
);
