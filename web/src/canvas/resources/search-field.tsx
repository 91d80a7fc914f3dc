/*
 * Draws a search input whose text the caller holds: each change hands up the new string, not the
 * event, and an emptied field hands up an empty one.
 */
import { Search } from "lucide-react";
import { Input } from "../../ui/controls/input.tsx";

interface SearchFieldProps {
  /**
   * Both placeholder and accessible name, as no visible label is drawn.
   */
  label: string;
  value: string;
  onChange: (value: string) => void;
}

/** The browser's own search field, which brings the button that empties it. */
export const SearchField = ({ label, value, onChange }: SearchFieldProps) => (
  <div className="relative min-w-0 flex-1">
    <Search className="pointer-events-none absolute top-2 left-2.5 size-4 text-muted-foreground" aria-hidden />
    <Input
      type="search"
      aria-label={label}
      placeholder={label}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      className="pl-8"
    />
  </div>
);
