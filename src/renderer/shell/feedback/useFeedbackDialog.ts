import { create } from 'zustand';

interface FeedbackDialogState {
  isOpen: boolean;
  setOpen: (isOpen: boolean) => void;
}

/** The menu and the command palette open the same form. */
export const useFeedbackDialog = create<FeedbackDialogState>()((set) => ({
  isOpen: false,
  setOpen: (isOpen) => set({ isOpen }),
}));
