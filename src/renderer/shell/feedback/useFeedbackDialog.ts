import { create } from 'zustand';

interface FeedbackDialogState {
  isOpen: boolean;
  /** What the owner has written and not sent, also after the form was closed. */
  message: string;
  setOpen: (isOpen: boolean) => void;
  setMessage: (message: string) => void;
}

/** The menu and the command palette open the same form. */
export const useFeedbackDialog = create<FeedbackDialogState>()((set) => ({
  isOpen: false,
  message: '',
  setOpen: (isOpen) => set({ isOpen }),
  setMessage: (message) => set({ message }),
}));
