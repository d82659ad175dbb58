import { createElement } from 'react';
import { GenericFallbackPanel } from './GenericFallbackPanel.tsx';
import type { PanelProps } from './panelProps.ts';
import { getPanel } from './panelRegistry.ts';

interface DynamicPanelHostProps extends PanelProps {
  panelType: string;
}

/** Draws what waits for the owner, whatever kind it is. */
export function DynamicPanelHost({ panelType, ...panel }: DynamicPanelHostProps) {
  const Panel = getPanel(panelType);
  return Panel ? (
    createElement(Panel, panel)
  ) : (
    <GenericFallbackPanel panelType={panelType} props={panel.props} onCancel={panel.onCancel} />
  );
}
