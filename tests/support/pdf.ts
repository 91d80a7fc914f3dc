/** A document of one empty page. `trailer` adds to what its end says of it. */
export function emptyPdf(trailer = ""): string {
  const parts = ["<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R>>"];
  let text = "%PDF-1.4\n";
  let places = "0000000000 65535 f \n";
  parts.forEach((part, index) => {
    places += `${String(text.length).padStart(10, "0")} 00000 n \n`;
    text += `${index + 1} 0 obj\n${part}\nendobj\n`;
  });
  const size = parts.length + 1;
  return `${text}xref\n0 ${size}\n${places}trailer\n<</Size ${size}/Root 1 0 R${trailer}>>\nstartxref\n${text.length}\n%%EOF\n`;
}
