import './card.ts';
import './rules/suggestions.ts';
