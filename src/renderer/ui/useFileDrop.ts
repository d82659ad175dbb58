import { useState, type DragEvent } from 'react';

/** For an element on which files of the owner's are dropped. What else is dragged passes through. */
export function useFileDrop(onFiles: (files: File[]) => void) {
  const [isDragging, setDragging] = useState(false);
  const dragged = (isOver: boolean) => (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    // React also tells of what happens in a dialog that one of its parts has opened.
    if (!event.currentTarget.contains(event.target as Element)) return;
    event.preventDefault();
    // One of its parts may take files, too.
    event.stopPropagation();
    setDragging(isOver);
    if (event.type === 'drop') onFiles([...event.dataTransfer.files]);
  };
  return {
    isDragging,
    dropTarget: { onDragOver: dragged(true), onDragLeave: dragged(false), onDrop: dragged(false) },
  };
}
