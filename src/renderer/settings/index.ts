import './card.ts';
import './new-computer.ts';
import './rules/suggestions.ts';
