// Where the skill marketplace is, unless ZOLVAR_SKILL_MARKET_URL names another.

export const DEFAULT_MARKET_URL = 'https://skills.sh'
