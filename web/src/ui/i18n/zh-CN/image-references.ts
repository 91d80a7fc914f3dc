/**
 * Chinese texts that number reference images, as in 图片1、图片2, and put these labels before the
 * prompt.
 */
export const imageReferences = {
  label: "图片{{index}}",
  separator: "、",
  promptPrefix: "参考图片编号：{{labels}}。请按这些编号理解提示词中的图片引用。\n\n{{prompt}}",
};
