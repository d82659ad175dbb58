import type { Viewport } from '@xyflow/react';
import { useState } from 'react';
import type { Point } from './topology.ts';

type InspectorTab = 'setup' | 'test' | 'details';

/** How the owner looks at the draft. None of it is stored. */
export function useWorkflowCanvasState(firstKey: string | null) {
  const [selectedKey, setSelectedKey] = useState(firstKey);
  const [inspectorTab, setInspectorTab] = useState<InspectorTab>('setup');
  const [positions, setPositions] = useState<ReadonlyMap<string, Point>>(new Map());
  const [viewport, setViewport] = useState<Viewport>();
  return {
    selectedKey,
    setSelectedKey,
    inspectorTab,
    setInspectorTab,
    positions,
    setPositions,
    viewport,
    setViewport,
  };
}

export type WorkflowCanvasState = ReturnType<typeof useWorkflowCanvasState>;
