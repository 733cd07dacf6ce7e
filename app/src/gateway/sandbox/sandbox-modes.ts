// The names of the sandbox's modes. Apart from its rules, so that a command line is read without loading those.

/** From the strictest to the loosest; the settings show them in this order. */
export const SANDBOX_MODES = Object.freeze(['read-only', 'workspace-write', 'danger-full-access'] as const)
