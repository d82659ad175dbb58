type ToolsByIntegration = Readonly<Record<string, ReadonlySet<string>>>;

const STRIPE = ['create_refund', 'finalize_invoice'];
const PAYPAL = ['create_refund', 'pay_order', 'accept_dispute_claim'];

/** Tools that move money or enter it in the books, by integration. */
export const FINANCIAL_TOOLS: ToolsByIntegration = {
  quickbooks: new Set(['create_purchase']),
  stripe: new Set(STRIPE),
  paypal: new Set(PAYPAL),
};

/** Tools that ask the owner every time, whatever was approved before: these, and some that can't be undone. */
export const FORCE_CONFIRM_TOOLS: ToolsByIntegration = {
  ...FINANCIAL_TOOLS,
  stripe: new Set([...STRIPE, 'cancel_subscription']),
  paypal: new Set([...PAYPAL, 'cancel_subscription']),
};
